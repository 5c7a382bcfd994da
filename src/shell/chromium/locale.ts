/** The language and the country that the desktop's settings name for one purpose; null when they name none. */
export function localeFor(purpose: 'LC_TIME' | 'LC_PAPER'): { language: string; country: string } | null {
  const { LC_ALL, LANG, [purpose]: own } = process.env;
  const [, language, country] = /^([a-z]{2,3})_([A-Z]{2})/.exec(LC_ALL || own || LANG || '') ?? [];
  return language && country ? { language, country } : null;
}
