/** What a check run found, a line for each check on standard output. */
export class Report {
  readonly failures: string[] = [];

  say(holds: boolean, label: string, detail: unknown = ''): void {
    if (!holds) this.failures.push(label);
    console.log([holds ? 'ok  ' : 'FAIL', label, ...(detail ? [detail] : [])].join('  '));
  }

  /** A check that cannot go on counts as one that failed. */
  threw(failure: unknown): void {
    this.say(false, 'threw', failure instanceof Error ? failure.stack : failure);
  }

  /** Prints the last line and answers the exit code. */
  sum(): number {
    const failed = this.failures.length;
    console.log(`\n${failed > 0 ? `${failed} FAILED` : 'all good'}`);
    return failed > 0 ? 1 : 0;
  }
}
