/**
 * Letters of a name, a subject or a title that anybody looks at. One message or file can bring a megabyte of each, which
 * would hold every window that shows it for minutes.
 */
export const LONGEST_SHOWN = 1000;

/** Half a character at the end would come back from the store as another one. */
export const cut = (text: string, most = LONGEST_SHOWN): string => text.slice(0, most).replace(/[\uD800-\uDBFF]$/, '');
