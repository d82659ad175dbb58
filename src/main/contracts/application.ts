import type { KeychainHold } from '#shared/schemas/account.ts';
import { service } from './service.ts';

/** Tavrin as a whole, which may work on without its window. */
export interface Application {
  /** Opens the window, or brings it to the front. */
  showWindow(): void;
  /** Why it can't be told yet who is signed in, if so. */
  keychainHold(this: void): KeychainHold | undefined;
  /**
   * Ends everything in order. While runs are working it does nothing unless that was `confirmed`, and answers how
   * many there are.
   */
  quit(options: { confirmed: boolean }): { workingRuns: number };
}

export const application = service<Application>('the application');
