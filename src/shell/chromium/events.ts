/** The first argument of an event that a listener may refuse. */
export interface Refusable {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export function refusable<Fields extends object>(fields: Fields): Fields & Refusable {
  let refused = false;
  return Object.defineProperties(fields, {
    defaultPrevented: { get: () => refused },
    preventDefault: {
      value: () => {
        refused = true;
      },
    },
  }) as Fields & Refusable;
}
