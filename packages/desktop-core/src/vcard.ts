import { createHash } from 'node:crypto';
import { cut } from './cut.ts';
import type { ContactField, ContactRow } from './records.ts';
import type { PutContact } from './store/contacts.ts';
import { components, escapeText, type Property, readCards, unescapeText, writeProperty } from './vcard-lines.ts';

type Kind = ContactField['kind'];

/** A way to reach somebody, with the properties it was read from. */
interface CardField extends ContactField {
  property: Property;
  labelProperty: Property | null;
}

const KINDS = new Map<string, Kind>([
  ['EMAIL', 'email'],
  ['TEL', 'tel'],
  ['ADR', 'adr'],
  ['URL', 'url'],
]);

/** Written from the person's own columns, with the first four lines and the fields. Everything else is kept as read. */
const MODELLED = new Set(['VERSION', 'UID', 'FN', 'N', 'ORG', 'TITLE', 'NOTE', ...KINDS.keys()]);

/** What a phone names a kind of label that it translates itself: "_$!<Work>!$_". */
const TRANSLATED_LABEL = /^_\$!<(.*)>!\$_$/;

export function readVcards(text: string): Omit<PutContact, 'bookId'>[] {
  return readCards(text).map(({ raw, properties }) => {
    const { first, last } = readName(properties);
    return {
      uid: readText(properties, 'UID') ?? uidFromText(properties),
      fullName: readText(properties, 'FN') ?? '',
      firstName: first,
      lastName: last,
      organisation: readOrganisation(properties),
      title: readText(properties, 'TITLE'),
      note: readNote(properties),
      raw,
      fields: readFields(properties).map(({ kind, label, value }) => ({ kind, label, value })),
    };
  });
}

/** The same card must be known again, whichever way its lines are broken and whenever it was saved. */
function uidFromText(properties: Property[]): string {
  const lasting = properties.filter(({ key }) => key !== 'REV' && key !== 'PRODID');
  const text = lasting.map(writeProperty).join('');
  return `card:${createHash('sha256').update(text).digest('hex').slice(0, 32)}`;
}

/**
 * What still reads as the person's columns say is written as it came: a second first name, the department after the
 * company, the parts of an address. What was changed here is written anew.
 */
export function writeVcard(person: ContactRow): string {
  const held = person.raw_vcard === null ? [] : (readCards(person.raw_vcard)[0]?.properties ?? []);
  const text = (key: string, now: string | null, before: string | null): Property[] => {
    if (now === before) return held.filter((property) => property.key === key);
    return now === null ? [] : [plain(key, escapeText(now))];
  };
  /** For somebody with two jobs, of which the first is shown. Blank, it keeps the second from taking its place. */
  const firstText = (key: string, now: string | null, before: string | null): Property[] => {
    const others = held.filter((property) => property.key === key).slice(1);
    if (now === before || others.length === 0) return text(key, now, before);
    return [plain(key, escapeText(now ?? '')), ...others];
  };
  const heldFields = readFields(held);
  const sameValue = Map.groupBy(heldFields, valueKey);
  const heldLabels = new Set(heldFields.map((field) => field.labelProperty));
  const properties = [
    plain('VERSION', '3.0'),
    plain('UID', escapeText(person.uid)),
    ...text('FN', person.display_name, readText(held, 'FN')),
    ...writeName(person, held),
    ...firstText('ORG', person.organisation, readOrganisation(held)),
    ...firstText('TITLE', person.title, readText(held, 'TITLE')),
    ...text('NOTE', person.note, readNote(held)),
    ...person.fields.flatMap((field) => writeField(field, sameValue.get(valueKey(field)) ?? [])),
    ...held.filter((property) => !MODELLED.has(property.key) && !heldLabels.has(property)),
  ];
  return `BEGIN:VCARD\r\n${properties.map(writeProperty).join('')}END:VCARD\r\n`;
}

function plain(key: string, value: string, parameters: string[] = []): Property {
  return { group: null, name: key, key, parameters, value };
}

function readText(properties: Property[], key: string): string | null {
  return cut(unescapeText(properties.find((property) => property.key === key)?.value ?? '')) || null;
}

function readNote(properties: Property[]): string | null {
  const notes = properties.filter(({ key }) => key === 'NOTE').map(({ value }) => unescapeText(value));
  return notes.filter((note) => note !== '').join('\n\n') || null;
}

/** The company. The departments after it stay in the card. */
function readOrganisation(properties: Property[]): string | null {
  const units = components(properties.find(({ key }) => key === 'ORG')?.value ?? '').map(unescapeText);
  return cut(units.find((unit) => unit !== '') ?? '') || null;
}

function readName(properties: Property[]): { first: string | null; last: string | null; others: string[] } {
  const [last = '', first = '', ...others] = components(properties.find(({ key }) => key === 'N')?.value ?? '');
  return { first: cut(unescapeText(first)) || null, last: cut(unescapeText(last)) || null, others };
}

/** Version 3.0 asks for an N in every card, even for somebody known by one name alone. */
function writeName(person: ContactRow, held: Property[]): Property[] {
  const { first, last, others } = readName(held);
  const names = held.filter(({ key }) => key === 'N');
  if (names.length > 0 && first === person.first_name && last === person.last_name) return names;
  const parts = [escapeText(person.last_name ?? ''), escapeText(person.first_name ?? ''), ...others];
  while (parts.length < 5) parts.push('');
  return [plain('N', parts.join(';'))];
}

function readFields(properties: Property[]): CardField[] {
  const labels = new Map<string | null, Property>();
  for (const property of properties) {
    if (property.group !== null && property.key === 'X-ABLABEL') labels.set(property.group.toLowerCase(), property);
  }
  return properties.flatMap((property) => {
    const kind = KINDS.get(property.key);
    if (!kind) return [];
    const value = cut(readValue(kind, property.value));
    if (value === '') return [];
    const labelProperty = labels.get(property.group?.toLowerCase() ?? null) ?? null;
    const given = unescapeText(labelProperty?.value ?? '').replace(TRANSLATED_LABEL, '$1');
    return [{ kind, value, label: given || typeLabel(property), property: withoutScheme(property), labelProperty }];
  });
}

function readValue(kind: Kind, value: string): string {
  if (kind !== 'adr') return unescapeText(value).replace(/^(?:tel|mailto):/i, '');
  const parts = components(value).map((part) => unescapeText(part).replace(/(?<!\s)\s*\n\s*/g, ', '));
  return parts.filter((part) => part !== '').join(', ');
}

/** Version 4.0 writes a number as an address, "tel:+44…". Readers of 3.0 would show that prefix. */
function withoutScheme(property: Property): Property {
  if (!/^(?:tel|mailto):/i.test(property.value)) return property;
  const parameters = property.parameters.filter((parameter) => !/^VALUE=/i.test(parameter));
  return { ...property, parameters, value: property.value.replace(/^\w+:/, '') };
}

/** "INTERNET" and "PREF" tell a person nothing, and "VOICE" nothing beside another word. */
function typeLabel(property: Property): string | null {
  const types = property.parameters
    .filter((parameter) => /^TYPE=/i.test(parameter))
    .flatMap((parameter) => parameter.slice(5).replaceAll('"', '').split(','))
    .map((type) => type.trim())
    .filter((type) => type !== '' && !/^(?:internet|pref)$/i.test(type));
  const telling = types.filter((type) => !/^voice$/i.test(type));
  return (telling.length > 0 ? telling : types).join(', ') || null;
}

function valueKey({ kind, value }: ContactField): string {
  return `${kind}:${value}`;
}

function writeField(field: ContactField, sameValue: CardField[]): Property[] {
  const same = sameValue.find((other) => other.label === field.label);
  if (same) return same.labelProperty ? [same.property, same.labelProperty] : [same.property];
  const parameters = field.label === null ? [] : [`TYPE=${writeLabel(field.label)}`];
  const value = sameValue[0]?.property.value ?? writeValue(field);
  return [plain(field.kind.toUpperCase(), value, parameters)];
}

/** An address typed here is one line of text; it goes where the street stands. */
function writeValue({ kind, value }: ContactField): string {
  if (kind === 'url') return value.replace(/[\r\n]+/g, ' ');
  return kind === 'adr' ? `;;${escapeText(value)};;;;` : escapeText(value);
}

function writeLabel(label: string): string {
  const clean = label.replace(/[\x00-\x1F\x7F]+/g, ' ').replaceAll('"', "'");
  return clean
    .split(',')
    .map((part) => (/[;:]/.test(part) ? `"${part.trim()}"` : part.trim()))
    .join(',');
}
