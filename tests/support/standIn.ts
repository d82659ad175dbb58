/** As far as a test cares what they answer. */
export type StandIns<T> = {
  [Name in keyof T]?: T[Name] extends (...args: infer Args) => unknown ? (...args: Args) => unknown : T[Name];
};

const namesOf = (members: object): string[] => {
  const parent: unknown = Object.getPrototypeOf(members);
  const inherited = parent && parent !== Object.prototype ? namesOf(parent) : [];
  return [...inherited, ...Object.getOwnPropertyNames(members)].filter((name) => name !== 'constructor');
};

/** Has another object answer for some members, or for all that it has; the returned function takes that back. */
export function standIn<T extends object>(target: T, members: StandIns<T>): () => void {
  const names = new Set(namesOf(members));
  const before = [...names].map((name) => [name, Object.getOwnPropertyDescriptor(target, name)] as const);
  for (const name of names) {
    Object.defineProperty(target, name, {
      configurable: true,
      get() {
        const member: unknown = Reflect.get(members, name);
        return typeof member === 'function' ? member.bind(members) : member;
      },
      set(value) {
        Reflect.set(members, name, value);
      },
    });
  }
  return () => {
    for (const [name, own] of before) {
      Reflect.deleteProperty(target, name);
      if (own) Object.defineProperty(target, name, own);
    }
  };
}
