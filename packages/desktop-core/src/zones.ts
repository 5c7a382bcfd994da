import type { Ms, Wall } from './records.ts';

export interface ZoneParts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  second: number;
}

export function localZone(): string {
  throw new Error('localZone: not built yet');
}

export function allZones(): string[] {
  throw new Error('allZones: not built yet');
}

export function zonePartsAt(at: Ms, zone: string): ZoneParts {
  throw new Error('zonePartsAt: not built yet');
}

export function resolveZoned(parts: ZoneParts, zone: string): { at: Ms; skipped: boolean } {
  throw new Error('resolveZoned: not built yet');
}

export function partsOf(wall: Wall): ZoneParts {
  throw new Error('partsOf: not built yet');
}

export function wallOf(parts: ZoneParts): Wall {
  throw new Error('wallOf: not built yet');
}
