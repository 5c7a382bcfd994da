import type { Ms } from './records.ts';

export function inQuietHours(quiet: { startHour: number | null; endHour: number | null }, at: Date | Ms): boolean {
  throw new Error('inQuietHours: not built yet');
}
