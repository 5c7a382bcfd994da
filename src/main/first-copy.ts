import { app, startScreen } from '../shell/index.ts';
import { checkAsked } from './switches.ts';

// A check has data of its own and takes no lock.
const isOrdinary = checkAsked() === null;

/**
 * Two processes writing one store would ruin it: the copy that runs already is handed this one's command line, and this
 * one has nothing more to do.
 */
export const isSecondCopy = isOrdinary && !app.requestSingleInstanceLock();

// It takes as long as loading the rest of the program. A second copy would take the first one's engine away from it.
if (isOrdinary && !isSecondCopy) startScreen();
