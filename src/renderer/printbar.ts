/**
 * Runs the bar of the Print window, where a version, a printer, the copies and the pages are
 * chosen. As it loads, it takes the page count, the versions and the chosen one from the query of
 * its own address, and then asks the bridge for the printers. A button, a shortcut and the bridge
 * all print through the same function, which keeps a second print from starting while one is under
 * way.
 */
interface Version {
  key: string;
  label: string;
  pages: number;
}

/**
 * The class is passed as a value because types are gone at run time. A missing element, or one of
 * another kind, stops the script as it loads.
 */
function control<Kind extends HTMLElement>(id: string, kind: new () => Kind): Kind {
  const found = document.getElementById(id);
  if (!(found instanceof kind)) throw new Error(`The page has no "${id}".`);
  return found;
}

const choices = control('pp-choices', HTMLElement);
const pageWords = control('pp-count', HTMLElement);
const printButton = control('pp-print', HTMLButtonElement);
const printer = control('pp-printer', HTMLSelectElement);
const copies = control('pp-copies', HTMLInputElement);
const pages = control('pp-pages', HTMLInputElement);
const said = control('pp-said', HTMLElement);

function sayPages(count: number): void {
  pageWords.textContent = count === 1 ? '1 page' : `${count} pages`;
}

function offerVersions(versions: Version[], chosen: string | null): void {
  for (const { key, label } of versions) {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'btn btn-sm btn-quiet';
    button.dataset.key = key;
    button.textContent = label;
    button.addEventListener('click', () => chooseVersion(key));
    choices.append(button);
  }
  markChosen(chosen);
  choices.hidden = versions.length === 0;
}

function markChosen(key: string | null): void {
  for (const button of choices.querySelectorAll('button')) button.ariaPressed = String(button.dataset.key === key);
}

async function chooseVersion(key: string): Promise<void> {
  const answer = await printPreview.choose(key).catch(() => null);
  if (!answer?.ok) return;
  // The mark follows the key that came back, not the one pressed. After a failure the old mark and
  // page count stay.
  markChosen(answer.key);
  sayPages(answer.pages);
}

async function offerPrinters(): Promise<void> {
  const answer = await printPreview.printers().catch(() => null);
  // A failed question ends like an empty list: no options, a disabled box and the line that says
  // so.
  const offer = answer?.ok ? answer : { printers: [], chosen: null };
  printer.replaceChildren(
    ...offer.printers.map(({ name, label }) => new Option(label, name, false, name === offer.chosen)),
  );
  printer.disabled = offer.printers.length === 0;
  said.textContent = printer.disabled ? 'There are no printers set up on this PC.' : '';
}

/** The main process reads the three boxes, and closes the window once the pages are with the printer. */
async function press(): Promise<void> {
  // The shortcut and the bridge get here without a click, so the disabled button has to be checked
  // as the lock.
  if (printButton.disabled) return;
  printButton.disabled = true;
  said.textContent = '';
  const choice = { printer: printer.value, copies: copies.value, pages: pages.value };
  const answer = await printPreview.print(choice).catch(() => null);
  printButton.disabled = false;
  // Cancelling is no failure, so nothing is said of it.
  if (answer?.ok || (answer && 'cancelled' in answer)) return;
  said.textContent = answer?.why ?? 'That could not be printed.';
}

function cancel(): void {
  void printPreview.cancel();
}

document.addEventListener('keydown', (event) => {
  const prints = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'p';
  if (!prints && event.key !== 'Escape') return;
  // Without this, Ctrl+P would also open the browser engine's own printing.
  event.preventDefault();
  if (prints) void press();
  else cancel();
});
printButton.addEventListener('click', press);
control('pp-cancel', HTMLButtonElement).addEventListener('click', cancel);
printPreview.onPress(press);

const asked = new URLSearchParams(location.search);
sayPages(Number(asked.get('pages')));
offerVersions(JSON.parse(asked.get('choices') ?? '[]'), asked.get('chosen'));
void offerPrinters();
printButton.focus();
