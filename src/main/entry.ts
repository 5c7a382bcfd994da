import './environment.ts';
import './name.ts';
import { bootFailed } from './faults.ts';
import { launch } from './launch.ts';

try {
  launch();
} catch (failure) {
  bootFailed(failure);
}
