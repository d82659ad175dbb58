/*
 * Builds two views of a stored rehearsal: a summary with short snippets, and details with capped
 * inputs and outputs. Both read the run, redact its inputs, outputs and error, and only then pass
 * them to the previews. They share the status, duration, cost and error, and give null for a run
 * that is missing or no rehearsal.
 */
import { eq, sql } from 'drizzle-orm';
import { looksSensitive, redactSecretsDeep } from '#main/connections/index.ts';
import { getDb, llmUsage } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { normalizeOutputItems } from '#shared/sourceLinks.ts';
import { readableOutput } from '#shared/readableOutput.ts';
import { readRun, type RunRow } from '../runs.ts';
import { buildOutputPreview, capJsonPayload, snippet } from './previews.ts';

// What a rehearsal was given and what came of it. Secrets go before anything is cut: half of one is not recognised.

const log = createLogger('rehearsals');

export function getRehearsalSummary(runId: string) {
  const run = readRun(runId);
  if (run?.mode !== 'rehearsal') return null;
  // The dispatch mode is taken out here alone; the details still show it.
  const { dispatchMode: _howItRan, ...inputs } = sanitizeInputs(run.inputs);
  const first = redactSecretsDeep(readableOutput(normalizeOutputItems(run.outputs)[0]));
  return {
    ...outcomeOf(run),
    inputSnippet: Object.keys(inputs).length > 0 ? snippet(inputs) : null,
    outputSnippet: snippet(first),
    outputPreview: buildOutputPreview(first),
  };
}

export function getRehearsalDetails(runId: string) {
  const run = readRun(runId);
  if (run?.mode !== 'rehearsal') return null;
  const outputs = redactSecretsDeep(normalizeOutputItems(run.outputs));
  return {
    ...outcomeOf(run),
    startTime: run.startTime,
    endTime: run.endTime,
    inputs: capJsonPayload('inputs', sanitizeInputs(run.inputs)),
    outputs: capJsonPayload('outputs', outputs),
    outputPreview: buildOutputPreview(redactSecretsDeep(readableOutput(outputs[0]))),
  };
}

const outcomeOf = ({ id, status, startTime, endTime, inputs, error }: RunRow) => ({
  runId: id,
  status,
  latencyMs: endTime ? Math.max(0, Date.parse(endTime) - Date.parse(startTime)) : null,
  costUsd: costOfRun(id),
  mocked: inputs.mocked === true,
  errorMessage: redactSecretsDeep(error),
});

export function costOfRun(runId: string): number {
  try {
    const usage = getDb()
      .select({ cost: sql<number>`total(${llmUsage.cost})` })
      .from(llmUsage)
      .where(eq(llmUsage.runId, runId))
      .get();
    return usage?.cost ?? 0;
  } catch (err) {
    log.warn({ err, runId }, 'The cost of a rehearsal could not be read (non-fatal)');
    return 0;
  }
}

/** Without the engine's own entries, and without texts that their name or their form shows to be secrets. */
export function sanitizeInputs(inputs: RunRow['inputs']): Record<string, unknown> {
  const shown = Object.entries(inputs).filter(([name]) => !name.startsWith('_') && name !== 'mocked');
  // The replacer is called at every depth, so `{ login: { password: 'x' } }` is masked by the
  // inner name. Secrets under harmless names are left to the redaction that follows.
  const masked = JSON.stringify(Object.fromEntries(shown), (name, value: unknown) =>
    typeof value === 'string' && looksSensitive(name) ? '[REDACTED]' : value,
  );
  return redactSecretsDeep(JSON.parse(masked) as Record<string, unknown>);
}
