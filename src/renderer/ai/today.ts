import { make, oneAtATime, textButton } from '../kit/elements.ts';
import type { GoodAnswer, TodayAsked } from '../kit/neighbours.ts';
import { putAboveRows } from '../kit/notices.ts';
import { type AnswerCard, aiCard } from './card.ts';

const TITLE = 'Needs you today';

/** Shown again above the same list, until it is closed. */
let aiTodayAnswer: { key: string; answer: GoodAnswer } | null = null;

interface TodayLine extends TodayAsked {
  element: HTMLElement;
}

/** What stands above the list now. */
let todayLine: TodayLine | null = null;

/** Called whenever the list was drawn. The line stays while the same is asked: somebody may be reading in it. */
export function offerToday(asked: TodayAsked | null): void {
  if (asked && todayLine?.key === asked.key) todayLine.mailboxes = asked.mailboxes;
  else {
    todayLine?.element.remove();
    todayLine = asked && drawLine(asked);
  }
  if (todayLine && !todayLine.element.isConnected) putAboveRows(todayLine.element);
}

function drawLine(asked: TodayAsked): TodayLine {
  const button = textButton('What needs me today?');
  button.dataset.action = 'today';
  const line: TodayLine = { ...asked, element: make('section', 'ai-today', button) };
  const placeCard = (): AnswerCard => {
    line.element.querySelector('.ai-answer')?.remove();
    const card = aiCard(TITLE, () => {
      aiTodayAnswer = null;
    });
    line.element.append(card.element);
    return card;
  };
  if (aiTodayAnswer?.key === asked.key) placeCard().fill(aiTodayAnswer.answer);
  oneAtATime(button, async () => {
    const card = placeCard();
    const answer = await vtr.aiToday(line.mailboxes).catch(() => null);
    // Another mailbox is on screen: the answer belongs to what was asked.
    if (line !== todayLine || !card.element.isConnected) return;
    if (answer?.ok) aiTodayAnswer = { key: line.key, answer };
    card.fill(answer);
  });
  return line;
}
