import { createLogger } from '#main/log/index.ts';
import { ProxyCallSlots } from './ProxyCallSlots.ts';

/** What the account service allows one owner. */
const CONCURRENT_CALLS = 8;

const log = createLogger('managed-proxy');

/** Shared by every call on the owner's account. */
export const managedCallSlots = new ProxyCallSlots({
  limit: () => CONCURRENT_CALLS,
  onAbandoned: () => log.warn('A model call never gave its slot back; it was taken back'),
});
