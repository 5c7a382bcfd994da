export function splitAddresses(value: string | string[] | null | undefined): string[] {
  throw new Error('splitAddresses: not built yet');
}

export function lastAddressStart(text: string | null | undefined): number {
  throw new Error('lastAddressStart: not built yet');
}

export function fromHeader(address: string, name: string | null | undefined): string {
  throw new Error('fromHeader: not built yet');
}

export function bareAddress(value: string | null | undefined): string {
  throw new Error('bareAddress: not built yet');
}

export function looksLikeAddress(value: string | null | undefined): boolean {
  throw new Error('looksLikeAddress: not built yet');
}

export function senderSortKey(from: string | null | undefined): string {
  throw new Error('senderSortKey: not built yet');
}

export function addressOf(text: string | null | undefined): string | null {
  throw new Error('addressOf: not built yet');
}

export function addressList(value: string | string[] | null | undefined): string[] {
  throw new Error('addressList: not built yet');
}
