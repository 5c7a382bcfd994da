/** How bytes are written as base64, which the two ends do with different calls. */
export interface ByteText {
  write(bytes: Uint8Array): string;
  read(text: string): Uint8Array;
}

export interface Codec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Values between the program and its pages, as JSON that loses nothing of what a structured clone would keep: bytes,
 * dates, undefined, NaN and the infinities travel as `{"$": kind, …}`. Pages get this function as text, so it may use
 * nothing outside itself.
 */
export function createCodec(bytes: ByteText): Codec {
  /** The members of every record of a long list, when they all have the same. */
  const columnsOf = (list: unknown[]): string[] | null => {
    const isRecord = (value: unknown): value is object =>
      typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
    const [first] = list;
    if (list.length < 20 || !isRecord(first)) return null;
    const names = Object.keys(first);
    const isAlike = (value: unknown): boolean => {
      const own = isRecord(value) ? Object.keys(value) : [];
      return own.length === names.length && own.every((name, place) => name === names[place]);
    };
    return !names.includes('__proto__') && list.every(isAlike) ? names : null;
  };

  const packList = (list: unknown[]): unknown => {
    const names = columnsOf(list);
    if (!names) return list.map(pack);
    // Named once and not in every record, the list is half as long. The engine reads and writes each letter many times.
    const records = list as Record<string, unknown>[];
    return { $: 'table', names, rows: records.map((record) => names.map((name) => pack(record[name]))) };
  };

  const pack = (value: unknown): unknown => {
    if (value === undefined) return { $: 'undefined' };
    if (typeof value === 'number') return Number.isFinite(value) ? value : { $: 'number', text: String(value) };
    if (typeof value === 'function' || typeof value === 'symbol' || typeof value === 'bigint') {
      throw new TypeError(`A ${typeof value} cannot pass between the program and a page.`);
    }
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return packList(value);
    if (value instanceof Uint8Array) return { $: 'bytes', text: bytes.write(value) };
    if (value instanceof ArrayBuffer) return { $: 'buffer', text: bytes.write(new Uint8Array(value)) };
    if (value instanceof Date) return { $: 'date', at: pack(value.getTime()) };
    if (value instanceof Error) return { $: 'error', text: value.message };
    if (value instanceof Map || value instanceof Set || value instanceof Promise) {
      throw new TypeError('Only plain values can pass between the program and a page.');
    }
    const packed = Object.entries(value).map(([key, member]): [string, unknown] => [key, pack(member)]);
    return Object.hasOwn(value, '$') ? { $: 'object', members: packed } : Object.fromEntries(packed);
  };

  const unpackTable = (names: string[], rows: unknown[][]): unknown[] =>
    rows.map((row) => {
      const record: Record<string, unknown> = {};
      for (let place = 0; place < names.length; place += 1) record[names[place] as string] = unpack(row[place]);
      return record;
    });

  const unpack = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(unpack);
    if (!('$' in value)) return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, unpack(member)]));
    if (value.$ === 'undefined') return undefined;
    if ('text' in value && typeof value.text === 'string') {
      if (value.$ === 'number') return Number(value.text);
      if (value.$ === 'bytes') return bytes.read(value.text);
      if (value.$ === 'buffer') return bytes.read(value.text).buffer;
      if (value.$ === 'error') return new Error(value.text);
    }
    if ('rows' in value && 'names' in value) return unpackTable(value.names as string[], value.rows as unknown[][]);
    if ('at' in value) return new Date(Number(unpack(value.at)));
    if ('members' in value && Array.isArray(value.members)) {
      return Object.fromEntries(value.members.map(([key, member]) => [key, unpack(member)]));
    }
    throw new TypeError('A value arrived damaged.');
  };

  return {
    encode: (value) => JSON.stringify(pack(value)),
    // Many answers hold thousands of objects, and none of them one of those.
    decode: (text) => (text.includes('"$"') ? unpack(JSON.parse(text)) : JSON.parse(text)),
  };
}
