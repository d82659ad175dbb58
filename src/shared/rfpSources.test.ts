/*
 * Pins what the source lookups answer for ids they do not know: an empty list, the id itself as
 * the label, or null, but not undefined.
 */
import { expect, it } from 'vitest';
import {
  RFP_APIS_MCP_ID,
  retiredRfpSourceReplacement,
  rfpSourceCredentialFieldKeys,
  rfpSourceMeta,
} from './rfpSources.ts';

// `constructor` finds nothing because the fields sit in a Map; a plain object would return an
// inherited member.
it.each([
  [RFP_APIS_MCP_ID, 'govcon.api', [{ key: 'apiKey' }]],
  [RFP_APIS_MCP_ID, 'grants.gov', []],
  [RFP_APIS_MCP_ID, 'constructor', []],
  ['another-server', 'govcon.api', []],
])('%s needs for %s the key fields %j', (mcpId, sourceTypeId, fields) => {
  expect(rfpSourceCredentialFieldKeys(mcpId, sourceTypeId)).toEqual(fields);
});

it('names sources that it does not know by their id, and replaces only retired ones', () => {
  expect(rfpSourceMeta('public-web')).toEqual({ label: 'public-web', keyUrl: null });
  expect(['sam.gov', 'govcon.api'].map(retiredRfpSourceReplacement)).toEqual(['govcon.api', null]);
});
