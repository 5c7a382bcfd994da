interface Names {
  firstName: string | null;
  lastName: string | null;
}

/** What is known of the name until now. */
export interface HeldNames extends Names {
  fullName: string;
}

const NOTHING: HeldNames = { fullName: '', firstName: null, lastName: null };

/**
 * First name and surname of a name that was typed as one: telephones show these two. Of a corrected name, the part that
 * was left alone stays as it is, so that "Jan van der Berg" does not become Mr Berg.
 */
export function namesOf(typed: string, held: HeldNames = NOTHING): Names {
  return corrected(typed, held) ?? split(typed);
}

function corrected(typed: string, { fullName, firstName, lastName }: HeldNames): Names | null {
  for (const part of ['lastName', 'firstName'] as const) {
    const name = part === 'lastName' ? lastName : firstName;
    const start = part === 'lastName' ? fullName.lastIndexOf(name ?? '') : fullName.indexOf(name ?? '');
    if (!name || start < 0) continue;
    const [before, after] = [fullName.slice(0, start), fullName.slice(start + name.length)];
    const renewed = typed.slice(before.length, typed.length - after.length).trim();
    if (typed === `${before}${renewed}${after}` && renewed !== '') return { firstName, lastName, [part]: renewed };
  }
  return null;
}

function split(typed: string): Names {
  const [surname, first, ...more] = typed.split(',').map((part) => part.trim());
  if (surname && first && more.length === 0) return { firstName: first, lastName: surname };
  const words = typed.trim().split(/\s+/);
  const lastName = words.length > 1 ? (words.pop() ?? null) : null;
  return { firstName: words.join(' ') || null, lastName };
}
