export * from './contacts/cards.ts';
export * from './contacts/duplicates.ts';
export * from './contacts/finding.ts';
export * from './contacts/groups.ts';
export * from './contacts/people.ts';
