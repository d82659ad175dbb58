import { service } from './service.ts';

export interface UpdateState {
  /** A newer version was announced. */
  available: boolean;
  /** That version is on this computer and ready to install. */
  downloaded: boolean;
  version: string | null;
}

export type InstallAnswer = { ok: true } | { ok: false; message: string };

export interface AppUpdates {
  readonly updateState: Readonly<UpdateState>;
  /** Answers at once; what was started stops first, then the new version starts. */
  installAndRestart(): InstallAnswer;
}

export const appUpdates = service<AppUpdates>('automatic updates');
