/** The service id of the tool server that searches the procurement data sources below. */
export const RFP_APIS_MCP_ID = 'tavrin-rfp-apis';

export interface RfpSourceMeta {
  label: string;
  /** Where the owner gets a key of their own; null when the source needs none. */
  keyUrl: string | null;
}

export const RFP_SOURCE_META: ReadonlyMap<string, RfpSourceMeta> = new Map([
  ['govcon.api', { label: 'GovCon', keyUrl: 'https://govconapi.com/' }],
  ['highergov.api', { label: 'HigherGov', keyUrl: 'https://www.highergov.com/' }],
  ['grants.gov', { label: 'Grants.gov', keyUrl: null }],
  ['federal-register', { label: 'Federal Register', keyUrl: null }],
  ['usaspending', { label: 'USAspending', keyUrl: null }],
]);

/** All of them are federal. */
export const KEYLESS_RFP_SOURCES: readonly string[] = [...RFP_SOURCE_META].flatMap(([id, { keyUrl }]) =>
  keyUrl === null ? id : [],
);

export interface CredentialField {
  key: string;
}

/** The fields of the owner's own key for each source. */
export const RFP_APIS_CREDENTIAL_FIELD_KEYS: ReadonlyMap<string, readonly CredentialField[]> = new Map(
  [...RFP_SOURCE_META].map(([id, { keyUrl }]) => [id, keyUrl === null ? [] : [{ key: 'apiKey' }]]),
);

export const RETIRED_SOURCE_TYPE_ID = 'sam.gov';

/** Sources that no longer exist, with what takes their place. */
export const RETIRED_RFP_SOURCES: ReadonlyMap<string, string> = new Map([
  [RETIRED_SOURCE_TYPE_ID, 'govcon.api'],
]);

export const rfpSourceCredentialFieldKeys = (
  mcpId: string,
  sourceTypeId: string,
): readonly CredentialField[] =>
  (mcpId === RFP_APIS_MCP_ID ? RFP_APIS_CREDENTIAL_FIELD_KEYS.get(sourceTypeId) : undefined) ?? [];

export const rfpSourceMeta = (sourceTypeId: string): RfpSourceMeta =>
  RFP_SOURCE_META.get(sourceTypeId) ?? { label: sourceTypeId, keyUrl: null };

/** The source that took the place of a retired one; null for a source that is not retired. */
export const retiredRfpSourceReplacement = (sourceTypeId: string): string | null =>
  RETIRED_RFP_SOURCES.get(sourceTypeId) ?? null;
