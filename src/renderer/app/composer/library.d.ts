/** The editor library stands in a script of its own, loaded before the page's (`scripts/build.ts`). */
declare const ProseMirror: typeof import('prosemirror-model') &
  typeof import('prosemirror-state') &
  typeof import('prosemirror-view') &
  typeof import('prosemirror-history') &
  typeof import('prosemirror-commands') &
  typeof import('prosemirror-schema-list') &
  typeof import('prosemirror-keymap') &
  typeof import('prosemirror-transform');
