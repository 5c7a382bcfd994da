/** Three hours from now. */
export const laterToday = (): number => Date.now() + 3 * 60 * 60 * 1000;

export function tomorrowMorning(): number {
  const morning = new Date();
  // On a month's last day, setDate rolls over into the next month.
  morning.setDate(morning.getDate() + 1);
  return morning.setHours(9, 0, 0, 0);
}
