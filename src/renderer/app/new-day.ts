import { redrawMail } from './redraw.ts';

// Lists say "14:20" of today alone, by the clock of where the person is. People leave them open over night, and travel.

const LOOKED_AT_MS = 60_000;

const dayAndZone = (): string => `${new Date().toDateString()} ${new Date().getTimezoneOffset()}`;
let drawnOn = dayAndZone();

setInterval(() => {
  const now = dayAndZone();
  if (now !== drawnOn) void redrawMail();
  drawnOn = now;
}, LOOKED_AT_MS);
