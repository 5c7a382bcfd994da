// These functions run inside the measured page, sent there as their own text: they use one another and nothing else.

/** Waits until the page shows the theme, with every fade at its end, and has been painted so. */
export async function settle(theme) {
  const wanted = matchMedia(`(prefers-color-scheme: ${theme})`);
  for (let waited = 0; !wanted.matches; waited += 20) {
    if (waited > 5000) throw new Error(`The window did not turn to the ${theme} theme.`);
    await new Promise((done) => setTimeout(done, 20));
  }
  await painted();
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY) animation.finish();
  }
  await painted();
}

/** A page that nobody sees may draw no frames at all, so there is an end to the waiting. */
export function painted() {
  const frames = new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  return Promise.race([frames, new Promise((done) => setTimeout(done, 500))]);
}

/** Measures every piece of text against what the picture of the page, a PNG in base64, shows behind it. */
export async function measureText(picture) {
  const bytes = Uint8Array.from(atob(picture), (character) => character.charCodeAt(0));
  const image = await createImageBitmap(new Blob([bytes], { type: 'image/png' }));
  const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d', { willReadFrequently: true });
  canvas.drawImage(image, 0, 0);
  const scale = image.width / innerWidth;
  const dot = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });

  const measured = [];
  for (const piece of [...wordsOfPage(), ...wordsOfControls()]) {
    const box = visibleBox(piece);
    if (!box) continue;
    const [left, top] = [Math.ceil(box.left * scale), Math.ceil(box.top * scale)];
    const [width, height] = [Math.floor(box.right * scale) - left, Math.floor(box.bottom * scale) - top];
    if (width < 1 || height < 1) continue;
    dot.clearRect(0, 0, 1, 1);
    dot.fillStyle = piece.colour;
    dot.fillRect(0, 0, 1, 1);
    const [red, green, blue, alpha] = dot.getImageData(0, 0, 1, 1).data;
    const opacity = (alpha / 255) * piece.opacity * opacityOf(piece.element);
    const behind = backgroundIn(canvas.getImageData(left, top, width, height).data, [red, green, blue]);
    const ink = [red, green, blue].map((value, index) => value * opacity + behind[index] * (1 - opacity));
    measured.push(verdict(piece, ink, behind));
  }
  return measured;
}

export function wordsOfPage() {
  const pieces = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode;
    const element = node.parentElement;
    if (node.data.trim() === '' || element.closest('textarea, select')) continue;
    const range = document.createRange();
    range.selectNodeContents(node);
    const style = getComputedStyle(element);
    const colour = element instanceof SVGElement ? style.fill : style.color;
    pieces.push({ element, text: node.data, boxes: [...range.getClientRects()], style, colour, opacity: 1 });
  }
  return pieces;
}

export function wordsOfControls() {
  const wordless = ['checkbox', 'radio', 'range', 'color', 'hidden', 'image'];
  return [...document.querySelectorAll('input, textarea, select')]
    .filter((element) => !wordless.includes(element.type) && (element.value || element.placeholder))
    .map((element) => {
      const style = getComputedStyle(element);
      const outer = element.getBoundingClientRect();
      const inset = (side) =>
        Number.parseFloat(style[`padding${side}`]) + Number.parseFloat(style[`border${side}Width`]);
      const box = {
        left: outer.left + inset('Left'),
        top: outer.top + inset('Top'),
        right: outer.right - inset('Right'),
        bottom: outer.bottom - inset('Bottom'),
      };
      const hint = element.value ? null : getComputedStyle(element, '::placeholder');
      const value = element.type === 'password' ? '(password)' : (element.selectedOptions?.[0]?.text ?? element.value);
      return {
        element,
        text: hint ? element.placeholder : value,
        boxes: [box],
        style,
        colour: hint?.color ?? style.color,
        opacity: Number(hint?.opacity ?? 1),
      };
    });
}

/** The first line of the text that is on screen, without what is scrolled away or cut off. Null when none is. */
export function visibleBox({ element, boxes, style }) {
  if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return null;
  if (element.closest(':disabled, [aria-disabled="true"], [aria-hidden="true"]')) return null;
  let inView = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
  for (let around = element; around && around !== document.body; around = around.parentElement) {
    if (!/hidden|auto|scroll|clip/.test(getComputedStyle(around).overflow)) continue;
    inView = overlap(inView, around.getBoundingClientRect());
  }
  for (const box of boxes) {
    const seen = overlap(inView, box);
    if (seen.right - seen.left < 2 || seen.bottom - seen.top < 2) continue;
    const top = document.elementFromPoint((seen.left + seen.right) / 2, (seen.top + seen.bottom) / 2);
    const covered = top && !top.contains(element) && !element.contains(top);
    if (!covered || style.pointerEvents === 'none') return seen;
  }
  return null;
}

export function overlap(a, b) {
  return {
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  };
}

export function opacityOf(element) {
  let opacity = 1;
  for (let around = element; around; around = around.parentElement) opacity *= Number(getComputedStyle(around).opacity);
  return opacity;
}

/** The commonest colour there that is not the text's own; the text's own when there is hardly another. */
export function backgroundIn(pixels, ink) {
  const counts = new Map();
  for (let at = 0; at < pixels.length; at += 4) {
    const colour = (pixels[at] << 16) | (pixels[at + 1] << 8) | pixels[at + 2];
    counts.set(colour, (counts.get(colour) ?? 0) + 1);
  }
  const byCount = [...counts].sort((a, b) => b[1] - a[1]);
  const colours = byCount.map(([colour, count]) => ({ rgb: [colour >> 16, (colour >> 8) & 255, colour & 255], count }));
  const other = colours.find(({ rgb }) => rgb.some((value, index) => Math.abs(value - ink[index]) > 2));
  return other && other.count > pixels.length / 4 / 10 ? other.rgb : colours[0].rgb;
}

export function verdict({ text, style }, ink, behind) {
  const [lighter, darker] = [luminance(ink), luminance(behind)].sort((a, b) => b - a);
  const ratio = (lighter + 0.05) / (darker + 0.05);
  const size = Number.parseFloat(style.fontSize);
  const large = size >= 24 || (size >= 18.66 && Number(style.fontWeight) >= 700);
  const hex = (colour) => `#${colour.map((value) => Math.round(value).toString(16).padStart(2, '0')).join('')}`;
  const words = text.trim().replace(/\s+/g, ' ').slice(0, 60);
  return { ok: ratio >= (large ? 3 : 4.5), why: `"${words}": ${hex(ink)} on ${hex(behind)}, ${ratio.toFixed(2)} : 1` };
}

/** Relative luminance as WCAG 2 defines it. */
export function luminance(colour) {
  const [red, green, blue] = colour
    .map((value) => value / 255)
    .map((value) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
