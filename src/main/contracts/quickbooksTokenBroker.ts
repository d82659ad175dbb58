import { service } from './service.ts';

/** Renews QuickBooks tokens for the server of a QuickBooks connection, which must not hold the client's secret. */
export interface QuickbooksTokenBroker {
  ensureQuickbooksTokenBroker(): Promise<{ url: string; token: string }>;
}

export const quickbooksTokenBroker = service<QuickbooksTokenBroker>('the QuickBooks sign-in helper');
