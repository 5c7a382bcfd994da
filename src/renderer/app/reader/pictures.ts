import type { RichNode } from '@veltrane/desktop-core/records';
import type { RichBody } from '../../../bridge/operations/reading.ts';
import { call } from '../../kit/call.ts';
import { icon, make, onPress, textButton } from '../../kit/elements.ts';
import { counted } from '../../kit/words.ts';
import { arrivesLater } from './arrivals.ts';
import type { ReadMessage } from './read-message.ts';

type Attributes = Exclude<RichNode, string>['attrs'];

/** Ready to be shown: what is no picture after all is refused here, and nothing on the page jumps later. */
async function pictureFrom(dataUri: string, alt: string): Promise<HTMLImageElement> {
  const picture = make('img', 'mail-img');
  picture.alt = alt;
  picture.src = dataUri;
  await picture.decode();
  return picture;
}

/** A picture that came with the message. Showing it asks nobody outside, so no permission is needed. */
export function inlineImage({ cid, alt, width, height }: Attributes, message: ReadMessage): HTMLElement {
  const box = make('span', 'img-inline', String(alt || 'image'));
  const show = async (): Promise<void> => {
    const found = await call(vtr.inlineImage(message.accountId, message.threadId, String(cid)));
    if (!found) return;
    const picture = await pictureFrom(found.dataUri, String(alt ?? ''));
    if (width) picture.width = Number(width);
    if (height) picture.height = Number(height);
    box.replaceChildren(picture);
    box.classList.add('loaded');
  };
  if (cid && message.threadId) arrivesLater(show());
  return box;
}

/** A picture that lies with the sender, who would learn of its being fetched. */
export function imagePlaceholder({ index, alt }: Attributes): HTMLElement {
  const words = alt ? make('span', '', String(alt)) : make('span', 'img-unnamed', 'image');
  const box = make('span', 'img-blocked', icon('warning'), words);
  box.dataset.index = String(index);
  return box;
}

/** Offers the pictures that were held back. The answer holds for this once. */
export function imageBar({ imageCount }: RichBody, message: ReadMessage): HTMLElement {
  const held = counted(imageCount, 'image');
  const words = make('span', '', `${held} not loaded. Loading them tells the sender you opened this message.`);
  const button = textButton('Show images');
  const bar = make('div', 'img-bar', words, button);
  onPress(button, async () => {
    button.disabled = true;
    button.textContent = 'Loading…';
    const failures = await loadPictures(bar, message);
    if (failures === 0) return bar.remove();
    bar.replaceChildren(
      failures === imageCount
        ? 'None of the images could be loaded.'
        : `${failures} of ${imageCount} could not be loaded.`,
    );
  });
  return bar;
}

/** Fetches those of the bar's own message, one after another. Answers how many could not be had. */
async function loadPictures(bar: HTMLElement, message: ReadMessage): Promise<number> {
  const { accountId, folder, uidvalidity, uid } = message;
  const boxes = bar.parentElement?.querySelectorAll<HTMLElement>('.img-blocked') ?? [];
  let failures = 0;
  for (const box of boxes) {
    // The person has gone on to something else.
    if (!bar.isConnected) break;
    const index = Number(box.dataset.index);
    try {
      const { dataUri } = await call(vtr.loadImage(accountId, { folder, uidvalidity, uid, index }));
      box.replaceWith(await pictureFrom(dataUri, box.textContent));
    } catch {
      failures += 1;
    }
  }
  return failures;
}
