import {
  bareAddress,
  fromHeader,
  lastAddressStart,
  looksLikeAddress,
  senderSortKey,
  splitAddresses,
} from '../../../packages/desktop-core/src/addresses.ts';

export { displayName, justTheAddress } from '../../../packages/desktop-core/src/addresses.ts';

/** The same functions that the main process uses, so both read an address alike. */
export const VTR_ADDRESSES = {
  splitAddresses,
  lastAddressStart,
  fromHeader,
  bareAddress,
  looksLikeAddress,
  senderSortKey,
};
