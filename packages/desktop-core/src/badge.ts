export function badgePng(count: number): Buffer | null {
  throw new Error('badgePng: not built yet');
}

export function badgeLabel(count: number): string {
  throw new Error('badgeLabel: not built yet');
}
