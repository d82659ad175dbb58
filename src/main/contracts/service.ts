/**
 * How a lower area calls a higher one. The higher area writes what it offers as an interface in
 * `contracts/`, beside a handle made by `service()`, and provides the implementation at start-up.
 */

const implementations = new Map<object, object>();
const names = new WeakMap<object, string>();

/** Something was called before anything provided it. The message is written for the owner. */
export class ServiceMissingError extends Error {
  override readonly name = 'ServiceMissingError';

  constructor(serviceName: string) {
    super(`This needs ${serviceName}, which is not running. Restart Tavrin and try again.`);
  }
}

/** A handle that forwards every member to whatever was provided for it. */
export function service<T extends object>(name: string): T {
  const behind = () => implementations.get(handle) ?? {};
  const handle: T = new Proxy({} as T, {
    get(_target, member) {
      const implementation = implementations.get(handle);
      if (!implementation) throw new ServiceMissingError(name);
      const value: unknown = Reflect.get(implementation, member, implementation);
      return typeof value === 'function' ? value.bind(implementation) : value;
    },
    has: (_target, member) => Reflect.has(behind(), member),
    // A test that spies on the handle would otherwise replace nothing.
    getOwnPropertyDescriptor: (_target, member) => Reflect.getOwnPropertyDescriptor(behind(), member),
    defineProperty: (_target, member, descriptor) => Reflect.defineProperty(behind(), member, descriptor),
    deleteProperty: (_target, member) => Reflect.deleteProperty(behind(), member),
  });
  names.set(handle, name);
  return handle;
}

/** Sets what a handle forwards to; the returned function takes it back. */
export function provide<T extends object>(handle: T, implementation: T): () => void {
  if (!names.has(handle)) throw new TypeError('Only a handle made by service() can be provided');
  const previous = implementations.get(handle);
  implementations.set(handle, implementation);
  return () => {
    if (implementations.get(handle) !== implementation) return;
    if (previous) implementations.set(handle, previous);
    else implementations.delete(handle);
  };
}

/** For tests, and for what must not wait for the start. */
export function isProvided(handle: object): boolean {
  return implementations.has(handle);
}

/** For tests that share a process: the returned function provides what is provided now, and nothing else. */
export function keepProvided(): () => void {
  const kept = [...implementations];
  return () => {
    implementations.clear();
    for (const [handle, implementation] of kept) implementations.set(handle, implementation);
  };
}
