/** Fills a one-message window. False when the conversation is not there. */
export async function showOneThread(_threadId: string): Promise<boolean> {
  return false;
}
