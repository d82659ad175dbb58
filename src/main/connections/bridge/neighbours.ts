import { service } from '#main/contracts/service.ts';

export interface OwnerQuestion {
  title: string;
  message: string;
  detail: string;
  /** Stands first and is what a box that is dismissed answers. */
  cancelLabel: string;
  confirmLabel: string;
}

/** A warning box that asks the owner and stays until it is answered. */
export interface OwnerQuestions {
  /** True only when the owner pressed the confirming button. */
  confirm(question: OwnerQuestion): Promise<boolean>;
}

export const ownerQuestions = service<OwnerQuestions>('a way to ask you on the desktop');

/** What agents learned from a connection's tools. */
export interface PatternMemory {
  /** Forgets it, once the connection is gone. */
  pruneStalePatterns(connectionId: string, workspaceId: string): Promise<void>;
}

export const patternMemory = service<PatternMemory>('the memory of learned patterns');

/** Renews QuickBooks tokens for the server of a QuickBooks connection, which must not hold the client's secret. */
export interface QuickbooksTokenBroker {
  ensureQuickbooksTokenBroker(): Promise<{ url: string; token: string }>;
}

export const quickbooksTokenBroker = service<QuickbooksTokenBroker>('the QuickBooks sign-in helper');
