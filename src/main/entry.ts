import './environment.ts';
import './name.ts';
import { app } from '../shell/index.ts';
import { isSecondCopy } from './first-copy.ts';

if (isSecondCopy) {
  app.quit();
} else {
  // Loaded only now: the engine that draws the windows starts meanwhile.
  const { bootFailed } = await import('./faults.ts');
  try {
    const { launch } = await import('./launch.ts');
    launch();
  } catch (failure) {
    bootFailed(failure);
  }
}
