import { credentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { createArtifact, tailorAnalyze } from '#main/documents/index.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const CALL_MS = 1000;

/** Twelve chunks against a model that takes a second for each call; one more call gathers the context. */
export async function run(): Promise<Figure[]> {
  const models = await startModelStandIns({
    answer: (request) => [{ pause: CALL_MS }, ...answerFriendly(request)],
  });
  for (const [name, value] of Object.entries(models.env))
    if (name.endsWith('_BASE_URL')) process.env[name] = value;
  const takeBack = provide(credentialVault, {
    readCredentialRow: (key) => (key === 'apikey:anthropic' ? 'key' : null),
    upsertCredentialRow: () => {},
    deleteCredentialRow: () => {},
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
    refreshAccessToken: async () => null,
  });
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const workspaceId = 'w';
    const base = createArtifact(
      NewArtifactSchema.parse({ workspaceId, name: 'Quote', type: 'document', content: 'Text' }),
    );
    const requirementsText = Array.from(
      { length: 400 },
      (_, at) => `${at}. ${'The bidder shall. '.repeat(12)}`,
    ).join('\n');
    const start = performance.now();
    const { incomplete } = await tailorAnalyze({ baseArtifactId: base.id, workspaceId, requirementsText });
    if (incomplete) throw new Error('The analysis dropped something');
    return [
      {
        name: 'tailor analysis: 12 chunks',
        value: performance.now() - start,
        unit: 'ms',
        limit: 6 * CALL_MS,
      },
    ];
  } finally {
    takeBack();
    connection.sqlite.close();
    await models.stop();
  }
}
