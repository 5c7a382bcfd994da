/** What the program uses of this library, which brings no types. */
declare module 'x11' {
  type Answered<Answer> = (failure: Error | null | undefined, answer: Answer) => void;

  interface Client {
    atoms: Record<'CARDINAL' | 'STRING' | 'WINDOW' | 'WM_CLASS' | 'WM_TRANSIENT_FOR', number>;
    InternAtom(onlyIfThere: boolean, name: string, answered: Answered<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      start: number,
      longest: number,
      answered: Answered<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, values: number[]): void;
    SendClientMessage(to: number, window: number, type: number, bits: 32, values: number[]): void;
    terminate(): void;
    on(event: 'error', listener: (failure: Error) => void): void;
  }
  interface Display {
    client: Client;
    screen: { root: number }[];
  }
  export function createClient(options: { shm: false }, connected: Answered<Display>): Client;
}
