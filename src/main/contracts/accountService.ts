import type { LegalDocument } from '#shared/schemas/account.ts';
import { service } from './service.ts';

/** The account service that runs on this computer when no other is configured. */
export interface LocalAccountService {
  /** Starts it when it is not running. The address carries the secret that admits its caller: never log it. */
  baseUrl(): Promise<string>;
  /** A page for the owner's browser. Unlike the base address, this one may be shown. */
  documentUrl(document: LegalDocument): Promise<string>;
}

export const localAccountService = service<LocalAccountService>('the account service on this computer');
