import { promptFor } from '../../kit/ask.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { attachPastedFiles } from './attachments.ts';
import { sayInComposer } from './notes.ts';
import { VtrEditor } from './rich-text.ts';
import { touchDraft } from './snapshot.ts';
import { isUnderway, writing } from './state.ts';

/** A person changed the body, by typing or otherwise. */
export function bodyEdited(): void {
  if (writing) writing.bodyTyped = true;
  touchDraft();
}

export const composerEditor = VtrEditor.attach({
  body: $('c-body'),
  bar: $('fmt-bar'),
  sanitise: (html) => call(vtr.sanitiseHtml(html)),
  askLink() {
    // The question takes the line over, and not the look of a failure.
    sayInComposer(null);
    return promptFor('Link address', 'https://');
  },
  written: () => writing,
  onPasting(pasted) {
    if (writing) isUnderway(writing, pasted);
  },
  onChange: bodyEdited,
  onFiles: attachPastedFiles,
  onNotice: sayInComposer,
});
