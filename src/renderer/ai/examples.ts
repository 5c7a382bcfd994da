/*
 * Builds the example cards of the AI view from texts fixed in the source, so nothing is asked of a
 * model or of the mailbox. Each entry becomes one article that is flagged as an example both in
 * its words and in its data attribute. The view calls for the cards whenever it is painted and
 * puts them in place of the earlier ones.
 */
import { make } from '../kit/elements.ts';

interface Example {
  title: string;
  ask: string;
  answer: string;
  /** What a model was allowed to see. */
  sent: string;
}

/**
 * The order here is the order on the page. Marks such as «PERSON_1» are plain words in these
 * texts, and no code fills them in.
 */
const AI_EXAMPLES: readonly Example[] = [
  {
    title: 'What actually needs me today?',
    ask: 'Is anything waiting on me?',
    answer:
      'Three things. The invoice from Harbour Joinery needs your approval before Friday. Priya is waiting to hear about Thursday. And the bank statement is here, which only needs filing.',
    sent: 'Twelve threads went, from the last seven days. The model saw «PERSON_1», «COMPANY_1» and «ACCOUNT_1», never the names or the account number.',
  },
  {
    title: 'Draft the reply, in your words',
    ask: 'Reply to Priya: Thursday works, but at 2pm.',
    answer: '“Hi Priya, Thursday works for me, but could we make it 2pm? I’ll tell Tom. Speak then.”',
    sent: 'Your last twenty replies set the tone. The people went as «PERSON_1» and «PERSON_2», and the draft comes back with their own names put back in.',
  },
  {
    title: 'Twenty messages, one paragraph',
    ask: 'Summarise this thread before my call.',
    answer:
      'The delivery has been late twice. They offered a 5% credit on the next order, but no new date is fixed. One question is open: who pays for storage until then.',
    sent: 'The thread went as «COMPANY_1», «PERSON_1» and «ADDRESS_1». Amounts and dates survive; who and where do not.',
  },
  {
    title: 'Find it by what it was about',
    ask: 'The invoice for the boat repair, some time last spring.',
    answer: 'Invoice 2207 of 14 April, for £1,180. It is attached to “Keel and rudder, as agreed”.',
    sent: 'Search runs on your own machine. Only a question that you ask in words is governed.',
  },
];

/**
 * The flag comes first, so a reader meets it before the title and the made-up answer.
 */
function aiExampleCard({ title, ask, answer, sent }: Example): HTMLElement {
  const card = make(
    'article',
    'ai-card',
    make('p', 'ai-flag', 'Example'),
    make('h3', '', title),
    make('p', 'ai-ask', ask),
    make('p', 'ai-example-answer', answer),
    make('p', 'ai-sent fine', sent),
  );
  // In the markup itself, and not only in its look.
  card.dataset.example = 'true';
  return card;
}

/**
 * Each call makes new elements, because a DOM node can stand in only one place.
 */
export const exampleCards = (): HTMLElement[] => AI_EXAMPLES.map(aiExampleCard);
