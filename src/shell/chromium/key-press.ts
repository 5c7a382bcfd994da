/** A key press that is the program's, as its menu and as `before-input-event` name it. */
export interface KeyPress {
  chord: string;
  type: 'keyDown';
  key: string;
  code: string;
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}
