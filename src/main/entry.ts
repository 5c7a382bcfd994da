import './environment.ts';
import './name.ts';
import { app } from '../shell/index.ts';

try {
  const { isSecondCopy } = await import('./first-copy.ts');
  if (isSecondCopy) {
    app.quit();
  } else {
    // Loaded only now: the engine that draws the windows starts meanwhile.
    const { launch } = await import('./launch.ts');
    launch();
  }
} catch (failure) {
  const { bootFailed } = await import('./faults.ts');
  bootFailed(failure);
}
