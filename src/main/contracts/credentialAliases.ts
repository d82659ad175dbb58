import { service } from './service.ts';

/** The names under which the keys of data sources are, or once were, kept. */
export interface CredentialAliases {
  /** The other names under which a credential may be stored, in the order to try them. */
  getUseCredentialNameAliasesFor(requestedName: string): string[];
}

export const credentialAliases = service<CredentialAliases>('the names of data source credentials');
