import type { Ms } from './records.ts';

/** By the local clock. A missing hour is "not set", never midnight, which is 0. The end hour is no longer quiet. */
export function inQuietHours(quiet: { startHour: number | null; endHour: number | null }, at: Date | Ms): boolean {
  const { startHour, endHour } = quiet;
  if (startHour === null || endHour === null) return false;
  const hour = new Date(at).getHours();
  if (startHour <= endHour) return hour >= startHour && hour < endHour;
  return hour >= startHour || hour < endHour;
}
