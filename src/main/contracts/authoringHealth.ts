import { service } from './service.ts';

export interface ConnectionHealthFlip {
  connectionId: string;
  healthy: boolean;
}

/** Keeps the steps of open authoring sessions in line with the health of their connections. */
export interface ConnectionHealthWatcher {
  /**
   * For the open sessions of every workspace: connections belong to the account, whatever workspace
   * their row names. Never fails.
   */
  notifyConnectionHealthFlip(flip: ConnectionHealthFlip): Promise<void>;
}

export const connectionHealthWatcher = service<ConnectionHealthWatcher>('the authoring sessions');
