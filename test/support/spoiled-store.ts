import { Store } from '@veltrane/desktop-core';

// Loaded into a check run whose store gives back other bytes than it was given.
Store.prototype.getBlob = () => Buffer.from('other bytes');
