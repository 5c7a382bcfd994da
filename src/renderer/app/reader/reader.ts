/** Opens `items[index]` in the reader. */
export async function openThread(_index: number): Promise<void> {}

/** Nothing is open any more. */
export function clearReader(): void {}

/** The subject of the open conversation, or "Message". */
export function currentSubject(): string {
  return 'Message';
}
