import { readStepEvents } from '../loop/stepRow.ts';
import { listSentElsewhere, runSendStream } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';

/** The newest. */
const MOST_TOLD = 10;

/** The owner's answer as his run gets it. */
export function withSentMeanwhile<Answer extends object>(runId: string | undefined, answer: Answer): Answer {
  const sent = runId && sentMeanwhile(runId);
  return sent ? { ...answer, sentMeanwhile: sent } : answer;
}

/**
 * What a run must know once its owner has answered, however late: meanwhile he may have had a chat write to the very
 * people whom it was to answer. Rooms hear of no work but their own.
 */
function sentMeanwhile(runId: string): string | undefined {
  const run = readRun(runId);
  if (!run || run.roomId || run.mode === 'rehearsal') return undefined;
  const sent = listSentElsewhere(run.workspaceId, { stream: runSendStream(runId), since: run.startTime });
  if (sent.length === 0) return undefined;
  const read = JSON.stringify(readStepEvents(runId)).toLowerCase();
  const isKnown = (address: string) => address !== '' && read.includes(address);
  const lines = sent
    .filter(({ addressee }) => addressee.split(',').some(isKnown))
    .slice(-MOST_TOLD)
    .map(({ at, call }) => `- ${at}: ${call}`);
  return lines.length > 0
    ? `Since you began, other work has sent this. Read it whole before you write to the same people, and tell nobody anything twice:\n${lines.join('\n')}`
    : undefined;
}
