/** Between the margins of A4; American paper is wider. */
const PAPER_WIDTH = '190mm';

/** Zoomed letters keep to whole steps, so the first attempt can miss by a little. */
const ATTEMPTS = 5;

/** Paper does not scroll: a table that is too wide for it is made smaller, and nothing around the table. */
export function fitTablesToPaper(): void {
  layOutAsPrinted();
  const page = document.documentElement;
  page.style.width = PAPER_WIDTH;
  // From the inside out: in many a letter a table arranges the whole of it, and only one within is too wide.
  for (const table of [...document.querySelectorAll<HTMLElement>('.rich table')].reverse()) fit(table);
  page.style.width = '';
}

/** This page is for paper only. Measured as on the screen, its tables would have other widths. */
function layOutAsPrinted(): void {
  for (const sheet of document.styleSheets) {
    for (const rule of sheet.cssRules) {
      if (rule instanceof CSSMediaRule && rule.media.mediaText === 'print') rule.media.mediaText = 'all';
    }
  }
}

function fit(table: HTMLElement): void {
  const room = roomFor(table);
  let zoom = 1;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const { width } = table.getBoundingClientRect();
    if (width < room + 1) return;
    zoom *= room / width;
    table.style.zoom = String(zoom);
  }
}

/** As wide as the letter, less the edges of all that stands around the table. */
function roomFor(table: HTMLElement): number {
  const letter = table.closest('.rich');
  let room = letter?.getBoundingClientRect().width ?? 0;
  for (let around = table.parentElement; around && around !== letter; around = around.parentElement) {
    const style = getComputedStyle(around);
    for (const edge of EDGES) room -= Number.parseFloat(style[edge]) || 0;
  }
  return Math.max(room, 1);
}

const EDGES = [
  'marginLeft',
  'marginRight',
  'borderLeftWidth',
  'borderRightWidth',
  'paddingLeft',
  'paddingRight',
] as const;
