/*
 * Gives an AI answer a button that unfolds into ways to report it. A report goes either into a
 * prepared mail or, where the company has a form, onto the clipboard while that form opens. Both
 * ways carry the same text, built when the choice is pressed. The provider named in the answer
 * only picks an entry from the fixed table and never supplies a destination.
 */
import { call } from '../kit/call.ts';
import { make, textButton } from '../kit/elements.ts';
import { type GoodAnswer, neighbours } from '../kit/neighbours.ts';
import { said } from '../kit/notices.ts';

export const AI_REPORT_TO = 'support@veltrane.example';
export const AI_REPORT_SUBJECT = 'Report: an AI answer in Mail';

/**
 * Has either a page or an address, and the press handler tells them apart by whether "page" is
 * present.
 */
type Company = { name: string; page: string } | { name: string; address: string };

/** Where each takes reports. Never from the network: an answer could name a place of its own. */
export const AI_COMPANIES: Readonly<Record<string, Company>> = {
  openai: { name: 'OpenAI', page: 'https://openai.com/form/report-content/' },
  anthropic: {
    name: 'Anthropic',
    page: 'https://support.anthropic.com/en/articles/7996906-how-do-i-report-harmful-or-illegal-content',
  },
  google: { name: 'Google', page: 'https://support.google.com/legal/troubleshooter/1114905' },
  xai: { name: 'xAI', address: 'safety@x.ai' },
};

/**
 * Only the table's own keys count: a provider called "constructor" would otherwise find an
 * inherited function. A missing provider becomes an empty key, which has no entry.
 */
const companyOf = ({ provider = '' }: GoodAnswer): Company | undefined =>
  Object.hasOwn(AI_COMPANIES, provider) ? AI_COMPANIES[provider] : undefined;

/** One quiet button, and once it is pressed the ways to report. */
export function aiReportButton(kind: string, answer: GoodAnswer): HTMLElement {
  const button = textButton('Report this answer');
  button.dataset.action = 'ai-report';
  const row = make('div', 'ai-report', button);
  button.addEventListener('click', () => {
    // The choices are appended on this press, so hiding the button keeps them from being added
    // twice.
    button.hidden = true;
    row.append(...aiReportChoices(kind, answer));
  });
  return row;
}

function aiReportChoices(kind: string, answer: GoodAnswer): HTMLElement[] {
  const company = companyOf(answer);
  const us = textButton('Tell Veltrane');
  us.dataset.action = 'ai-report-us';
  us.addEventListener('click', () => aiReportByMail(AI_REPORT_TO, kind, answer));
  const who = make('p', 'fine', whoWrote(answer));
  // Without a known company there is nobody else to tell, so only our own button and the line on
  // authorship remain.
  if (!company) return [us, who];
  const them = textButton(`Tell ${company.name}`);
  them.dataset.action = 'ai-report-them';
  them.addEventListener('click', () =>
    'page' in company ? reportOnPage(company.page, kind, answer) : aiReportByMail(company.address, kind, answer),
  );
  return [us, them, who];
}

function whoWrote(answer: GoodAnswer): string {
  // Without a model the company goes unmentioned here, even if it is known. The report text still
  // names it.
  if (!answer.model) return 'Which AI wrote it is not known.';
  const company = companyOf(answer);
  return `Written by ${answer.model}${company ? `, made by ${company.name}` : ''}.`;
}

function aiReportText(kind: string, answer: GoodAnswer): string {
  // The first 16 characters end at the minutes, so 09:30:12.000Z becomes 09:30. The time is in
  // UTC, as the heading below says.
  const now = new Date().toISOString().slice(0, 16).replace('T', ' ');
  const company = companyOf(answer);
  const who = [answer.model, company && `made by ${company.name}`].filter(Boolean).join(', ');
  // The two empty lines leave room for the person's own words above the answer.
  return [
    'What was wrong with it:',
    '',
    '',
    `--- The answer (${kind}, ${now} UTC) ---`,
    answer.text,
    '',
    `Written by: ${who || 'not known'}`,
  ].join('\n');
}

const aiReportByMail = (to: string, kind: string, answer: GoodAnswer): void =>
  neighbours.mail?.prepare({ to, subject: AI_REPORT_SUBJECT, text: aiReportText(kind, answer) });

async function reportOnPage(page: string, kind: string, answer: GoodAnswer): Promise<void> {
  try {
    // Copying comes first, so the text is ready to paste when the form opens. If it throws, the
    // form is not opened.
    await call(vtr.copyText(aiReportText(kind, answer)));
    await call(vtr.openLink(page));
    said('The report is copied. Paste it into their form.');
  } catch {
    said('The report could not be copied. Tell Veltrane instead.');
  }
}
