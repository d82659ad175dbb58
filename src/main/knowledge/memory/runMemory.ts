/*
 * Draws lasting knowledge from playbook runs. A finished run's result goes to a model, whose
 * learning becomes an episodic memory and whose list of outdated memories is switched off. An
 * owner's answer during a run makes no memory and goes to the graph alone. Both ways end in
 * feedGraph, which does nothing unless the workspace has the graph switched on. Failures of the
 * model call and of the graph are logged, while errors in saving or changing memories reach the
 * caller.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbooks } from '#main/db/index.ts';
import { getKnowledgeFlag, hasWorkReadOutside, markOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isPrivateRun } from '#main/models/index.ts';
import { extractIntoGraph } from '../extraction/extractIntoGraph.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import type { SourceInput } from '../graph/sources.ts';
import { askWhatRunTaught, type RunTaught } from './askWhatRunTaught.ts';
import { findMemoryItem, insertMemoryItem } from './memoryItems.ts';
import { updateMemory } from './ownerMemories.ts';

const log = createLogger('run-memory');

const RESULT_CHARS = 4000;
/** "Yes" and "the blue one" say nothing without their question. */
const MIN_CORRECTION_CHARS = 20;

/** A text that is new to the graph is extracted in the background. */
function feedGraph(source: SourceInput, failures: { capture: string; extraction: string }): void {
  const { workspaceId, content, kind: sourceKind } = source;
  // This catches what the flag or the capture throws. The extraction is not awaited, so its
  // failure needs the handler of its own.
  try {
    if (!getKnowledgeFlag(workspaceId, 'knowledge.dualWrite')) return;
    const { sourceId, deduped } = knowledgeCore.captureSource(source);
    if (deduped) return;
    extractIntoGraph({ workspaceId, sourceId, sourceKind, content }).catch((err: unknown) =>
      log.warn({ err, sourceId }, failures.extraction),
    );
  } catch (err) {
    log.warn({ err, workspaceId }, failures.capture);
  }
}

interface FinishedRun {
  runId: string;
  playbookId: string;
  workspaceId: string;
  resultContent: string;
}

async function summarizeRunCompletion(run: FinishedRun): Promise<void> {
  const { runId, playbookId, workspaceId, resultContent } = run;
  if (!resultContent.trim()) return;
  const { name = 'Unknown playbook' } =
    getDb().select({ name: playbooks.name }).from(playbooks).where(eq(playbooks.id, playbookId)).get() ?? {};
  // The model and the graph get this same text, so a result of 5000 characters reaches both as its
  // first 4000.
  const content = `Playbook: ${name}\n\nResult:\n${resultContent.slice(0, RESULT_CHARS)}`;
  const isPrivate = isPrivateRun(runId);
  const taught = await askWhatRunTaught({ runId, workspaceId, isPrivate, content }).catch((err: unknown) =>
    log.warn({ err, runId }, 'Run memory LLM call failed'),
  );
  // A failed call ends here too, as its handler only logs: nothing is saved and no memory is
  // switched off.
  if (!taught) return;
  // Saved before anything is switched off, so an error in saving leaves the older memories as they
  // were. Without a learning, the outdated ones are still dealt with.
  if (taught.learning) keepLearning(run, { ...taught, name, content, isPrivate });
  // For an id that is gone updateMemory throws, which would leave the rest of the list switched
  // on.
  for (const { id } of taught.outdated) {
    // The owner may have deleted it meanwhile. It is only switched off, since a model may err.
    if (findMemoryItem(workspaceId, id)) updateMemory({ workspaceId, id, enabled: false });
  }
}

function keepLearning(
  { runId, playbookId, workspaceId }: FinishedRun,
  {
    learning,
    until,
    name,
    content,
    isPrivate,
  }: RunTaught & { name: string; content: string; isPrivate: boolean },
): void {
  // The memory holds the learning alone. The longer content goes only to the graph, whose source
  // points back here through refId.
  const { id: refId } = insertMemoryItem({
    workspaceId,
    type: 'episodic',
    content: `Run ${runId.slice(0, 8)} of "${name}": ${learning}`,
    source: `run:${runId}`,
    confidence: 0.8,
    category: 'workflows',
    private: isPrivate,
    holdsUntil: until,
  });
  // The mark needs the new item's id, and a private memory gets it as well.
  if (hasWorkReadOutside(runId)) markOutsideText(workspaceId, { type: 'memory', id: refId });
  // The knowledge base chooses its own model.
  if (!isPrivate) {
    const metadata = { runId, capturedBy: 'run-memory' };
    feedGraph(
      { workspaceId, kind: 'run_summary', content, refTable: 'memory_items', refId, metadata },
      {
        capture: 'Run source capture failed (non-fatal)',
        extraction: 'Run knowledge extraction failed (non-fatal)',
      },
    );
  }
  log.info({ runId, playbookId }, 'Run memory saved');
}

function captureCorrection({
  answer,
  runId,
  ...place
}: Pick<SourceInput, 'workspaceId' | 'refTable' | 'refId'> & { answer: string; runId: string }): void {
  const content = answer.trim();
  // Counted after trimming, so 20 characters pass and 19 do not, whatever blanks surround them.
  if (content.length < MIN_CORRECTION_CHARS) return;
  feedGraph(
    { ...place, kind: 'correction', content, metadata: { runId, capturedBy: 'correction' } },
    {
      capture: 'Correction source capture failed (non-fatal)',
      extraction: 'Correction claim extraction failed (non-fatal)',
    },
  );
}

/** What runs teach: their results, and what the owner tells them on their way. */
export const runMemory = { summarizeRunCompletion, captureCorrection };
