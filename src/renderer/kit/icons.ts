/**
 * Holds the line drawings of the interface as plain data, listed by name, and touches no page
 * itself. Three small helpers turn geometry into shapes: `stroke` wraps path data, `ring` a
 * circle, `frame` a rectangle. The table at the end calls them once, while the module loads, so
 * helpers and shared shapes must stand above it. `icon` in elements.ts looks a name up there,
 * makes one SVG element for each shape and copies its attributes over.
 */
interface IconShape {
  /**
   * Goes to `createElementNS` as it stands, so it has to be a real SVG element name. A further
   * kind of shape has to be added to this union first.
   */
  tag: 'path' | 'rect' | 'circle';
  /**
   * Each key is written with `setAttribute` under its own name. A `stroke` or `fill` put here
   * would win over the one the shape inherits from the surrounding svg element.
   */
  attrs: Record<string, string>;
}

// Outlines on a grid of 24 by 24. Colour, width and ends of the strokes come from whoever draws them.

const stroke = (d: string): IconShape => ({ tag: 'path', attrs: { d } });

/**
 * Centre and radius, turned into text because attributes hold strings. The line straddles the
 * radius: `ring(12, 12, 8.5)` runs from 3.5 to 20.5, and a stroke of 1.75 takes it to 2.625 and
 * 21.375, still inside the grid.
 */
const ring = (cx: number, cy: number, r: number): IconShape => ({
  tag: 'circle',
  attrs: { cx: String(cx), cy: String(cy), r: String(r) },
});

/**
 * Takes the upper left corner and a size, not two corners: `frame(3, 5, 18, 14)` reaches from 3 to
 * 21 across and from 5 to 19 down. `rx` rounds the corners both ways, since SVG takes a missing
 * `ry` from it.
 */
const frame = (x: number, y: number, width: number, height: number, rx = 2): IconShape => ({
  tag: 'rect',
  attrs: { x: String(x), y: String(y), width: String(width), height: String(height), rx: String(rx) },
});

/**
 * The outline ends at 19,8 and `z` closes it with a slanted line to its start at 14,3, which
 * leaves the upper right corner cut off.
 */
const SHEET = stroke('M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8z');
/**
 * The fold runs from 14,3 by way of 14,8 to 19,8. It meets both ends of the cut in `SHEET`, so the
 * two have to be moved together.
 */
const CORNER = stroke('M14 3v5h5');
/**
 * One object stands in both `cloudOk` and `cloudOff`, so a change here alters both. `z` draws the
 * flat base at 18.5.
 */
const CLOUD = stroke('M7 18.5a4.5 4.5 0 0 1-.6-8.96 6 6 0 0 1 11.56 1.5A3.8 3.8 0 0 1 17.5 18.5z');

/**
 * Any string is accepted as a key, so a misspelt name passes the type check and `icon` returns an
 * empty drawing without an error. Whoever renames an entry must also change the callers that pass
 * it as text, such as 'cloudOff' in gone-note.ts. Shapes are appended in the order listed, so
 * later ones lie on top. Pieces such as `M12 17h.01` are dots: a line only 0.01 long shows as a
 * spot about 1.75 wide because `icon` sets round ends, and would all but vanish with flat ones.
 */
export const VTR_ICONS: Readonly<Record<string, readonly IconShape[]>> = {
  inbox: [
    stroke('M3 13.5 6 5.6A1.5 1.5 0 0 1 7.4 4.5h9.2A1.5 1.5 0 0 1 18 5.6l3 7.9V18a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z'),
    stroke('M3 13.5h5l1.5 2.5h5l1.5-2.5h5'),
  ],
  mail: [frame(3, 5, 18, 14), stroke('m3.5 7.5 8.5 6 8.5-6')],
  send: [stroke('M21 3 10.5 13.5'), stroke('M21 3l-6.5 18-4-7.5L3 9.5z')],
  reply: [stroke('M9 7 4 12l5 5'), stroke('M4 12h10a6 6 0 0 1 6 6')],
  replyAll: [stroke('M7.5 7l-5 5 5 5'), stroke('m12.5 7-5 5 5 5'), stroke('M7.5 12h8a6 6 0 0 1 6 6')],
  forward: [stroke('m15 7 5 5-5 5'), stroke('M20 12H10a6 6 0 0 0-6 6')],
  archive: [frame(3, 4, 18, 5, 1), stroke('M5 9v9a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9'), stroke('M10 13h4')],
  trash: [
    stroke('M4 6.5h16'),
    stroke('M9 6.5V5a1.5 1.5 0 0 1 1.5-1.5h3A1.5 1.5 0 0 1 15 5v1.5'),
    stroke('m6 6.5.9 12.1a2 2 0 0 0 2 1.9h6.2a2 2 0 0 0 2-1.9L18 6.5'),
    stroke('M10 10.5v6M14 10.5v6'),
  ],
  attachment: [
    stroke('m20 11.5-8.3 8.3a5 5 0 0 1-7.1-7.1L13 4.3a3.3 3.3 0 0 1 4.7 4.7l-8.3 8.3a1.7 1.7 0 0 1-2.4-2.4l7.6-7.6'),
  ],
  draft: [stroke('M4 20h4.5L19.4 9.1a2.1 2.1 0 0 0 0-3l-1.5-1.5a2.1 2.1 0 0 0-3 0L4 15.5z'), stroke('m13 6.5 4.5 4.5')],
  search: [ring(11, 11, 6.5), stroke('m16 16 4.5 4.5')],
  plus: [stroke('M12 5v14M5 12h14')],
  close: [stroke('m6 6 12 12M18 6 6 18')],
  check: [stroke('m5 12.5 4.5 4.5L19 7.5')],
  refresh: [
    stroke('M20 11a8 8 0 0 0-14-4.3L4 9'),
    stroke('M4 4.5V9h4.5'),
    stroke('M4 13a8 8 0 0 0 14 4.3l2-2.3'),
    stroke('M20 19.5V15h-4.5'),
  ],
  undo: [stroke('M8 5 4 9l4 4'), stroke('M4 9h10a5.5 5.5 0 0 1 0 11H9')],
  star: [stroke('m12 3.5 2.6 5.4 5.9.8-4.3 4.1 1 5.9-5.2-2.8-5.2 2.8 1-5.9-4.3-4.1 5.9-.8z')],
  warning: [
    stroke('M10.3 4.5 2.9 17.3A2 2 0 0 0 4.6 20.3h14.8a2 2 0 0 0 1.7-3L13.7 4.5a2 2 0 0 0-3.4 0z'),
    stroke('M12 9.5v4M12 17h.01'),
  ],
  link: [
    stroke('M10 14a4 4 0 0 0 5.9.3l3-3a4 4 0 0 0-5.7-5.7l-1.4 1.4'),
    stroke('M14 10a4 4 0 0 0-5.9-.3l-3 3a4 4 0 0 0 5.7 5.7l1.4-1.4'),
  ],
  handRaised: [
    stroke('M8 12.5V6a1.5 1.5 0 0 1 3 0v5'),
    stroke('M11 11V4.5a1.5 1.5 0 0 1 3 0V11'),
    stroke('M14 11V6a1.5 1.5 0 0 1 3 0v8.5a6.5 6.5 0 0 1-12 3.4L3.6 15a1.5 1.5 0 0 1 2.5-1.6L8 15.5v-3'),
  ],
  hourglass: [stroke('M6 3.5h12M6 20.5h12'), stroke('M7.5 3.5c0 5 9 6.5 9 17M16.5 3.5c0 5-9 6.5-9 17')],
  mute: [
    stroke('M18.5 14.5V10a6.5 6.5 0 0 0-10-5.5M5.7 8.5c-.1.5-.2 1-.2 1.5v4l-1.7 3h13.4'),
    stroke('M10 20.2a2.3 2.3 0 0 0 4 0'),
    stroke('m3.5 3.5 17 17'),
  ],
  settings: [
    ring(12, 12, 3),
    stroke(
      'M10.6 3.5h2.8l.6 2.5 1.9 1.1 2.5-.7 1.4 2.4-1.9 1.8v2.2l1.9 1.8-1.4 2.4-2.5-.7-1.9 1.1-.6 2.6h-2.8L10 17.4l-1.9-1.1-2.5.7-1.4-2.4 1.9-1.8v-2.2L4.2 8.8l1.4-2.4 2.5.7L10 6z',
    ),
  ],
  folder: [stroke('M3 7a2 2 0 0 1 2-2h4.2l2.3 2.5H19a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z')],
  user: [ring(12, 8, 4), stroke('M4.5 20a7.5 7.5 0 0 1 15 0')],
  calendar: [frame(3.5, 5, 17, 15.5), stroke('M3.5 10h17M8 3v4M16 3v4')],
  chevronDown: [stroke('m6 9.5 6 6 6-6')],
  chevronRight: [stroke('m9.5 6 6 6-6 6')],
  chevronLeft: [stroke('m14.5 6-6 6 6 6')],
  cloudOk: [CLOUD, stroke('m9.5 13.5 2 2 3.5-3.5')],
  cloudOff: [CLOUD, stroke('m3.5 3.5 17 17')],
  clock: [ring(12, 12, 8.5), stroke('M12 7v5l3.5 2')],
  alert: [ring(12, 12, 8.5), stroke('M12 7.5v5M12 16h.01')],
  info: [ring(12, 12, 8.5), stroke('M12 11.5v5M12 8h.01')],
  help: [ring(12, 12, 8.5), stroke('M9.6 9.5a2.5 2.5 0 1 1 3.5 2.3c-.7.3-1.1.9-1.1 1.7M12 16.5h.01')],
  lock: [frame(5, 10.5, 14, 10), stroke('M8 10.5V7.5a4 4 0 0 1 8 0v3')],
  shield: [stroke('M12 3.5 5 6v5.5c0 4.3 2.9 7.3 7 9 4.1-1.7 7-4.7 7-9V6z')],
  listBullet: [stroke('M9 6.5h11M9 12h11M9 17.5h11'), stroke('M4.5 6.5h.01M4.5 12h.01M4.5 17.5h.01')],
  listNumber: [
    stroke('M10 6.5h10M10 12h10M10 17.5h10'),
    stroke('M4 5.5 5.5 4.5v5M4 9.5h3'),
    stroke('M4 14.8c.6-.9 2.6-.8 2.6.6 0 1.3-2.6 2-2.6 3.6h2.8'),
  ],
  quote: [stroke('M5 5.5v13'), stroke('M9.5 8H19M9.5 12H19M9.5 16h6')],
  code: [stroke('m8 7-5 5 5 5M16 7l5 5-5 5')],
  eraser: [
    stroke('m8.5 19.5-4.4-4.4a2 2 0 0 1 0-2.8l8.2-8.2a2 2 0 0 1 2.8 0l4.8 4.8a2 2 0 0 1 0 2.8l-7.8 7.8z'),
    stroke('m8 8.5 7.5 7.5M8.5 19.5H20'),
  ],
  open: [stroke('M13.5 4H20v6.5M20 4l-8.5 8.5'), stroke('M18 14v4a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h4')],
  save: [stroke('M12 4v11M7.5 11l4.5 4.5 4.5-4.5'), stroke('M4.5 16.5V18a2 2 0 0 0 2 2h11a2 2 0 0 0 2-2v-1.5')],
  redo: [stroke('m16 5 4 4-4 4'), stroke('M20 9H10a5.5 5.5 0 0 0 0 11h5')],
  bold: [stroke('M7 5h6a3.5 3.5 0 0 1 0 7H7zM7 12h7a3.5 3.5 0 0 1 0 7H7z')],
  italic: [stroke('M10.5 5H18M6 19h7.5M14.5 5l-5 14')],
  underline: [stroke('M7 4.5v6.5a5 5 0 0 0 10 0V4.5M5.5 20h13')],
  heading: [stroke('M6 5v14M18 5v14M6 12h12')],
  table: [frame(3.5, 5, 17, 14), stroke('M3.5 10h17M3.5 14.5h17M12 10v9')],
  image: [frame(3.5, 4.5, 17, 15), ring(9, 9.5, 1.5), stroke('m4 17 4.5-4.5 3.5 3.5 3.5-3.5 5 4.5')],
  print: [
    stroke('M7 9V4h10v5'),
    stroke('M7 17H5a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2h14a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2h-2'),
    frame(7, 14, 10, 6.5, 1),
  ],
  pin: [stroke('M9 4h6l-1 6 3 3v2H7v-2l3-3z'), stroke('M12 15v5.5')],
  layout: [frame(3.5, 4.5, 17, 15), stroke('M14 4.5v15')],
  text: [stroke('M5 7V5h14v2M12 5v14M9 19h6')],
  pen: [stroke('m4 20 1.2-4.6L16.6 4a2 2 0 0 1 2.8 0l.6.6a2 2 0 0 1 0 2.8L8.6 18.8z'), stroke('M12.5 20H20')],
  expand: [stroke('M14 4h6v6M20 4l-7 7M10 20H4v-6M4 20l7-7')],
  shrink: [stroke('M19 11h-6V5M13 11l7-7M5 13h6v6M11 13l-7 7')],
  highlighter: [stroke('m9 15.5-2.5-2.5L16 3.5 20.5 8 11 17.5z'), stroke('m6.5 13-1 4.5-2 2h5L11 17.5M13 20h7.5')],
  note: [
    stroke('M14 20H6a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2h12a2 2 0 0 1 2 2v8z'),
    stroke('M20 14h-4a2 2 0 0 0-2 2v4M8 8.5h8M8 12.5h4'),
  ],
  copy: [frame(8.5, 8.5, 12, 12), stroke('M15.5 8.5v-3a2 2 0 0 0-2-2h-8a2 2 0 0 0-2 2v8a2 2 0 0 0 2 2h3')],
  report: [SHEET, CORNER, stroke('M12 11.5v3.5M12 18h.01')],
  strikethrough: [
    stroke('M4 12h16'),
    stroke(
      'M16.5 7.5C16 5.8 14.3 5 12 5 9.4 5 7.5 6.2 7.5 8.3c0 1.5.9 2.5 2.5 3.2M7.5 16c.4 2 2.2 3 4.5 3 2.7 0 4.5-1.3 4.5-3.5',
    ),
  ],
  superscript: [stroke('m4 8 8 11M12 8 4 19'), stroke('M16 5.3c.5-1.5 3.8-1.5 3.8.5 0 1.7-3.8 2.3-3.8 4.7h4')],
  subscript: [stroke('m4 5 8 11M12 5 4 16'), stroke('M16 15.3c.5-1.5 3.8-1.5 3.8.5 0 1.7-3.8 2.3-3.8 4.7h4')],
};
