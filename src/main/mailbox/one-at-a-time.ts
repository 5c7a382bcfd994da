/** One run of something a mailbox at a time. Whoever asks while it runs gets that run's result, also its failure. */
export class OneAtATime<Result> {
  readonly #running = new Map<number, Promise<Result>>();

  run(accountId: number, start: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(accountId);
    if (running) return running;
    const started = start().finally(() => this.#running.delete(accountId));
    this.#running.set(accountId, started);
    return started;
  }
}
