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
  const pack = (value: unknown): unknown => {
    if (value === undefined) return { $: 'undefined' };
    if (typeof value === 'number') return Number.isFinite(value) ? value : { $: 'number', text: String(value) };
    if (typeof value === 'function' || typeof value === 'symbol' || typeof value === 'bigint') {
      throw new TypeError(`A ${typeof value} cannot pass between the program and a page.`);
    }
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(pack);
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
    if ('at' in value) return new Date(Number(unpack(value.at)));
    if ('members' in value && Array.isArray(value.members)) {
      return Object.fromEntries(value.members.map(([key, member]) => [key, unpack(member)]));
    }
    throw new TypeError('A value arrived damaged.');
  };

  return {
    encode: (value) => JSON.stringify(pack(value)),
    // Long answers hold tens of thousands of objects, and hardly any of them holds one of those.
    decode: (text) => (text.includes('"$"') ? unpack(JSON.parse(text)) : JSON.parse(text)),
  };
}
