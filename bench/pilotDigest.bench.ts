/*
 * Measures one call that makes a digest for a pilot out of 1,000 qualified opportunities. An
 * in-memory stand of rows is filled first, outside the measured span: one pilot, and for each
 * opportunity an assessment that carries its whole notice. The digest reads them through the
 * shared connection, so this must be set before the first row is written.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, rfpEmailPilots, rfpScanAssessments, timestamp } from '#main/db/index.ts';
import { buildRfpEvidenceSpans } from '#main/programs/rfp/discovery/assessment/evidenceSpans.ts';
import { createPilotDigest } from '#main/programs/rfp/pilot/digests/digests.ts';
import { PILOT_SETTINGS, WORKSPACE } from '#main/programs/rfp/pilot/pilot.fixture.ts';
import { addOpportunity } from '#main/programs/rfp/proposals/proposals.fixture.ts';
import { pilotConfigSchema } from '#shared/rfp/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const OPPORTUNITIES = 1000;
/**
 * 65 characters 300 times, 19,500 for each notice and 19.5 million over all opportunities.
 */
const NOTICE = 'The county seeks a supplier of signs for forty of its buildings. '.repeat(300);

/**
 * One key ties the rows together: the opportunity's payload names the assessment by it, and the
 * assessment uses it as its own id, candidate and publication key. It must therefore differ for
 * each opportunity.
 */
function addAssessedOpportunity(key: string): void {
  const payload = { assessmentId: key, verified: true, missingFacts: [] };
  addOpportunity({ dedupKey: key, matchScore: 80, url: `https://bids.example/${key}`, payload }, [
    { text: 'ISO 9001', mandatory: true },
  ]);
  const evidence = [{ id: key, content: NOTICE, contentHash: key, sourceTool: 'rfp_verify' }];
  // The quote is cut from the same evidence that is stored below, so span id and text agree with
  // it. With fewer than three spans both would be undefined.
  const cited = buildRfpEvidenceSpans(evidence)[2];
  const ids = { id: key, workspaceId: WORKSPACE, scanId: 's', candidateId: key };
  getDb()
    .insert(rfpScanAssessments)
    .values({
      ...ids,
      ordinal: 1,
      sourceRevision: 1,
      profileHash: '',
      policyVersion: '',
      judgmentJson: {
        mainContractRole: 'main',
        productEvidence: [{ spanId: cited?.id, quote: cited?.text }],
      },
      resultJson: {
        publicationKey: key,
        status: 'qualified',
        mainContractRole: 'main',
        reasons: [],
        evidence,
      },
      createdAt: timestamp(),
    })
    .run();
}

/** A first digest, in which every opportunity is new and has a notice of 20 KB. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  const config = pilotConfigSchema.parse(PILOT_SETTINGS);
  const ids = { id: 'p', principalId: 'p', account: config.sender };
  // The settings are stored twice, spread over the columns and whole in config. The ids come after
  // the spread, so they win over settings of the same name.
  getDb()
    .insert(rfpEmailPilots)
    .values({ ...config, ...ids, config, enabled: true, verified: true, createdAt: timestamp() })
    .run();
  for (let n = 0; n < OPPORTUNITIES; n++) addAssessedOpportunity(`rfp:${n}`);

  const start = computed();
  const conversationId = createPilotDigest('p', 'scan:1');
  const value = computed() - start;
  setConnection(undefined, false);
  connection.sqlite.close();
  // Without this, a call that found nothing to report would pass as a very fast one.
  if (!conversationId) throw new Error('No digest was made');
  return [{ name: 'a digest over 1,000 opportunities', value, unit: 'ms', limit: 300 }];
}
