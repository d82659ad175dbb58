/*
 * Defines the tool that starts a review of a room's connected source. A call finds the room's
 * program, picks the prompt, and refuses unless the source's account is connected and verified. A
 * program with a module then runs one cycle of it and waits a limited time for the result; for
 * others a room request is submitted, and its id and state are returned.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { defineTool } from '#main/tools/index.ts';
import { firstRunPrompt, type ProgramWorkContract } from '#shared/rooms/index.ts';
import { owningRoom } from '../cards/store/owningRoom.ts';
import { moduleCycleId, programModule, type ProgramModule } from '../definitions/programModules.ts';
import { requireProgram } from '../definitions/programs.ts';
import { findAccount } from '../setup/accounts.ts';
import { getProgramSourceBinding } from '../setup/sources.ts';
import { stableId } from './stableId.ts';
import { submitProgramRoomRequest } from './submitRequest.ts';

const MODULE_CYCLE_WAIT_MS = 20_000;

const CONNECTION_STATUS_LABEL: Readonly<Record<string, string>> = {
  connecting: 'still connecting',
  error: 'not working',
  needs_reauth: 'signed out',
};

/**
 * The id depends on the run and the scan mode alone, so a second call in the same run yields the
 * same one, while 'full' after a call without a mode yields another.
 */
const deterministicReviewClientRequestId = (runId: string, scanMode = 'bounded'): string =>
  stableId(JSON.stringify(['source-review', runId, scanMode]));

const labelOf = ({ sourceLabel, sourceKey }: ProgramWorkContract): string => sourceLabel ?? sourceKey;

/**
 * Failures are thrown as sentences that say what to tell the user. The checks go from missing to
 * unusable to unverified, so the message names the first obstacle.
 */
function readyConnectionId(workspaceId: string, programId: string, contract: ProgramWorkContract): string {
  const label = labelOf(contract);
  const binding = getProgramSourceBinding(workspaceId, programId, contract.sourceKey);
  const account = binding && findAccount(binding.connectionId);
  if (!binding || !account)
    throw new Error(
      `${label} is not connected. Tell the user to connect it in this Room's Sources before reviewing.`,
    );
  // An account whose status is connected is still refused when it is revoked. A status without a
  // label is shown by its raw name.
  if (account.revoked || account.status !== 'connected') {
    const state = account.revoked ? 'revoked' : (CONNECTION_STATUS_LABEL[account.status] ?? account.status);
    throw new Error(
      `${label} is ${state}. Tell the user to reconnect it in this Room's Sources before reviewing.`,
    );
  }
  if (!binding.verifiedAt) {
    throw new Error(
      `${label}'s access has not been verified yet. Tell the user to verify it in this Room's Sources before reviewing.`,
    );
  }
  return account.id;
}

/** A cycle that outlasts the wait goes on, and reports through the room's own work. */
async function runModuleCycle(module: ProgramModule, workspaceId: string) {
  const requestId = moduleCycleId(module);
  // Losing the race does not cancel the cycle. The sleep resolves to undefined, which is how a
  // timeout is told from a result, and `ref: false` keeps the timer from holding the process open.
  const cycle = await Promise.race([
    module.runCycle({ workspaceId, trigger: 'manual' }),
    sleep(MODULE_CYCLE_WAIT_MS, undefined, { ref: false }),
  ]);
  return cycle
    ? { requestId, state: cycle.ran ? 'completed' : 'skipped', note: cycle.note, counts: cycle.counts }
    : {
        requestId,
        state: 'running',
        note: 'Still checking. Work fills in as emails are sorted.',
        counts: {},
      };
}

export const startSourceReviewTool = defineTool({
  name: 'start_source_review',
  description:
    "Start a review of this room's connected source, such as its inbox, when the owner asks to check, scan or go through it. The review is work of its own that begins after your reply and brings its own cards: say that it has been started, and do not guess what it will find. Not for a question about one item.",
  input: z.object({
    scanMode: z
      .enum(['incremental', 'full'])
      .optional()
      .describe(
        "incremental: what has arrived since the last review. full: only when the owner asks for everything. Leave it out for the room's usual first look.",
      ),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: {},
  outputSchema: z.object({
    requestId: z.string(),
    state: z.string(),
    note: z.string().nullish(),
    counts: z.record(z.string(), z.number()).optional(),
  }),
  mockResponse: { requestId: 'sample-request', state: 'accepted' },
  async run({ scanMode }, context) {
    const { workspaceId, task } = context;
    const { programId } = owningRoom(context);
    const contract = requireProgram(workspaceId, programId).workContract;
    if (!contract?.sourceAdapter) throw new Error('This program has no connector-backed source to review.');
    // A mode picks its prompt by name, so 'full' reads `fullPrompt`; without a mode the first
    // task's prompt is used.
    const prompt = scanMode ? contract.scanOptions?.[`${scanMode}Prompt`] : contract.firstTask.prompt;
    if (!prompt) {
      throw new Error(
        `${labelOf(contract)} does not support a named scan. Omit scanMode and run the room-defined first task instead.`,
      );
    }
    // Checked before the two ways part, so a module cycle also needs a ready connection, though
    // only the request uses the id.
    const connectionId = readyConnectionId(workspaceId, programId, contract);

    const module = programModule(workspaceId, programId);
    if (module) return runModuleCycle(module, workspaceId);
    // The run id goes into the client request id, which is what makes a repeated call
    // recognisable. A module cycle has returned by now and needs none.
    if (!task.runId) throw new Error('This tool requires an active run.');
    const { request } = submitProgramRoomRequest({
      workspaceId,
      programId,
      kind: 'source_review',
      clientRequestId: deterministicReviewClientRequestId(task.runId, scanMode),
      objective: firstRunPrompt(prompt, { sourceMode: 'connected', connectionId }, contract, { scanMode }),
    });
    return { requestId: request.id, state: request.state };
  },
});
