interface Waiter {
  resolve(code: string): void;
  reject(error: Error): void;
}

/** Sign-ins that wait for the `tavrin://oauth/callback` link, by their state. */
const waiters = new Map<string, Waiter>();

/** Waits for the authorization code that a deep link with this state brings. */
export function registerPendingFlow(state: string, timeoutMs: number): Promise<string> {
  rejectPendingFlow(state, new Error('Another sign-in took the place of this one.'));
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      rejectPendingFlow(state, new Error('OAuth authorization timed out. Please try connecting again.'));
    }, timeoutMs);
    waiters.set(state, {
      resolve(code) {
        clearTimeout(timer);
        resolve(code);
      },
      reject(error) {
        clearTimeout(timer);
        reject(error);
      },
    });
  });
}

/** Hands over the code; false when nobody waits for this state. */
export function resolvePendingFlow(state: string, code: string): boolean {
  const waiter = take(state);
  waiter?.resolve(code);
  return waiter !== undefined;
}

export function rejectPendingFlow(state: string, error: Error): void {
  take(state)?.reject(error);
}

function take(state: string): Waiter | undefined {
  const waiter = waiters.get(state);
  waiters.delete(state);
  return waiter;
}
