/** As far as a test cares what they answer. */
export type StandIns<T> = {
  [Name in keyof T]?: T[Name] extends (...args: infer Args) => unknown ? (...args: Args) => unknown : T[Name];
};

/** Puts other members in place of an object's own; the returned function takes that back. */
export function standIn<T extends object>(target: T, members: StandIns<T>): () => void {
  const names = Object.keys(members) as (keyof T)[];
  const own = names.map((name) => [name, Object.getOwnPropertyDescriptor(target, name)] as const);
  for (const name of names) {
    Object.defineProperty(target, name, { value: members[name], configurable: true, writable: true });
  }
  return () => {
    for (const [name, before] of own) {
      if (before) Object.defineProperty(target, name, before);
      else delete target[name];
    }
  };
}
