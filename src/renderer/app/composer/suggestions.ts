import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { suggestPeople } from '../../kit/suggested-people.ts';
import { addressBox, touchDraft } from './snapshot.ts';
import { composerAccount } from './state.ts';

/** Suggests people while an address is typed. The addresses before it stay as they are. */
export function attachAutocomplete(field: HTMLTextAreaElement): void {
  const start = (): number => VTR_ADDRESSES.lastAddressStart(field.value);
  suggestPeople(field, {
    typed: () => field.value.slice(start()).trim(),
    mailbox: () => composerAccount,
    choose(address) {
      const before = field.value.slice(0, start());
      field.value = `${before}${before && ' '}${address}, `;
      touchDraft();
    },
  });
  // The list stands in its label, and would be read as part of its name.
  field.ariaLabel = field.labels[0]?.firstElementChild?.textContent ?? '';
}

for (const name of ['c-to', 'c-cc', 'c-bcc'] as const) attachAutocomplete(addressBox(name));
