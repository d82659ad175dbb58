const RealDate = Date;

/** A `Date` for which it is as late as the clock says, in milliseconds. */
export function dateBy(clock: () => number): DateConstructor {
  class ClockedDate extends RealDate {
    constructor(...args: unknown[]) {
      super(...((args.length === 0 ? [clock()] : args) as [number]));
    }

    static override now = clock;
  }
  return new Proxy(ClockedDate, {
    apply: () => new ClockedDate().toString(),
  }) as unknown as DateConstructor;
}
