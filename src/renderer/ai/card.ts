import type { AiAnswer } from '../../bridge/operations/ai.ts';
import { make, onPress, textButton } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { aiReportButton } from './report.ts';

const NO_ANSWER = 'The server could not do that just now.';

/** Leads to where an account is connected. A window of one conversation has no such place: there it is none. */
export function aiConnectButton(): HTMLButtonElement | '' {
  if (document.body.classList.contains('solo')) return '';
  const button = textButton('Connect', 'btn btn-sm');
  button.dataset.action = 'ai-connect';
  button.addEventListener('click', () => neighbours.calendar?.showView('ai'));
  return button;
}

export interface AnswerCard {
  element: HTMLElement;
  /** Null: nothing came back at all. */
  fill(answer: AiAnswer | null): void;
}

/** Holds the place of an answer until it comes. What a model wrote is always text. */
export function aiCard(title: string, onClose?: () => void): AnswerCard {
  const close = textButton('Close');
  const words = make('p', 'ai-answer-text fine', 'Asking…');
  words.role = 'status';
  const element = make('section', 'ai-answer', make('header', 'card-head', make('h3', '', title), close), words);
  element.dataset.kind = title;
  element.ariaLabel = title;
  onPress(close, () => {
    element.remove();
    onClose?.();
  });
  return {
    element,
    fill(answer) {
      words.classList.toggle('fine', !answer?.ok);
      words.textContent = answer?.ok ? answer.text : (answer?.why ?? NO_ANSWER);
      if (answer?.ok) {
        if (answer.hidden > 0)
          element.append(make('p', 'ai-answer-note fine', 'Names were hidden before it was sent.'));
        element.append(aiReportButton(title, answer));
      } else if (answer?.connect) element.append(aiConnectButton());
    },
  };
}
