/** UTF-8 that was taken for Latin text, as it looks in every second European letter: "fÃ¼r", "Donâ€™t", "ï¿½". */
const WRONG_CHARSET = /\ufffd|ï¿½|â€|[ÂÃÄÅ][\x80-\xbf€‚ƒ„…†‡ˆ‰Š‹Œ‘’“”•–—˜™š›œŸŽž]/;
/** Seven-bit Japanese that was taken for ASCII. A name has lost its control characters by then. */
const RAW_JAPANESE = /\x1b\$[@B]|\$[@B][!-~]{2,80}\(B/;
/** What a mail server writes in place of an address that it cannot read. */
const NO_ADDRESS = /\bMISSING_MAILBOX@|@(?:MISSING_DOMAIN|SYNTAX_ERROR)\b/;
/** HTML parts that were joined as they came, so that one left open swallowed the next. */
const JOINED_OPEN = /<br\/>\n(?:<div>|<!doctype|<html|<head|<meta|<body)/i;

/** Whether stored words bear the signs of a wrong reading. Where they are the writer's own, reading anew changes nothing. */
export function seemsMisread(words: string): boolean {
  return WRONG_CHARSET.test(words) || RAW_JAPANESE.test(words) || NO_ADDRESS.test(words) || JOINED_OPEN.test(words);
}
