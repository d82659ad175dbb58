import { service } from './service.ts';

/** Which data sources the account service reads for owners without a key of their own. */
export interface ManagedSourceSwitches {
  /** As last heard of, without waiting for the network. */
  isManagedSourceOn(sourceTypeId: string): boolean;
  /** Resolves once it has been heard of. Never fails. */
  ensureManagedHigherGovConfigWarm(): Promise<void>;
}

export const managedSourceSwitches = service<ManagedSourceSwitches>('the managed data sources');
