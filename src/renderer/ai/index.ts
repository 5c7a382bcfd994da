/*
 * Fills the assistant's place in neighbours, so that code holding only that object can reach these
 * functions, and paints the AI view once on load.
 */
import { neighbours } from '../kit/neighbours.ts';
import { aiConnectButton } from './card.ts';
import { aiReportButton } from './report.ts';
import { summariseInReader } from './summary.ts';
import { offerToday } from './today.ts';
import { paintAi } from './view.ts';

export const VtrAi = { paint: paintAi };

neighbours.assistant = {
  refresh: paintAi,
  summarise: summariseInReader,
  offerToday,
  connectButton: aiConnectButton,
  reportRow: aiReportButton,
};

// The bar says what is connected from the start.
void paintAi();
