export type RfpBlockedReason = 'missing_key' | 'managed_disabled' | 'status_unreachable' | 'signed_out';

export interface RfpSourceReadiness {
  mcpId: string;
  sourceTypeId: string;
  label: string;
  keyUrl: string | null;
  /** `byo`: with the owner's own key. `managed`: through the account service. */
  status: 'keyless' | 'byo' | 'managed' | 'unavailable';
  reason: RfpBlockedReason | null;
  detail: string;
}

export interface RfpReadiness {
  sources: RfpSourceReadiness[];
  /** One source is enough. */
  searchable: boolean;
  blockedReason: RfpBlockedReason | null;
}
