/** Functions that take a context first, each as a function of the rest. */
export type BoundTo<Context, Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (context: Context, ...args: infer Args) => infer Result
    ? (...args: Args) => Result
    : never;
};

export const bindAll = <Context, Operations extends object>(
  context: Context,
  operations: Operations,
): BoundTo<Context, Operations> =>
  Object.fromEntries(
    Object.entries(operations).map(([name, operation]) => [
      name,
      (...args: unknown[]) => (operation as (...all: unknown[]) => unknown)(context, ...args),
    ]),
  ) as BoundTo<Context, Operations>;
