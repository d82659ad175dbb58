/** What the lead is told about the room's set-up, so that it asks only what is still open. */
import { listStateByCategory } from '#main/knowledge/index.ts';
import { findPackScheduledPlaybook } from '#main/packs/index.ts';
import { RFP_PACK_IDS } from '#shared/packs/index.ts';
import {
  DEAL_BANDS,
  describeRoomSetupChecks,
  operationalPlanOf,
  personaForAgent,
  programOwnsRfpPipeline,
  programScheduleLabel,
  REGISTRATIONS,
  servedWithOneFace,
  type ProgramDefinition,
  type ProgramRoomResponsibility,
  type RoomRunInputs,
} from '#shared/rooms/index.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { roomHasReceipts, programSearch } from '../../definitions/programModules.ts';
import { localProgramDefinition, localStoredProgram } from '../../definitions/programs.ts';
import { listProgramRoomAgentIds } from '../../definitions/roomAgents.ts';
import { colleaguesOf } from '../../workspace/crew/crewDirectory.ts';
import { readExtras } from '../../workspace/extrasRecord.ts';
import { integrationIdOf, isUsable, listAccounts } from '../accounts.ts';
import { packAnswerLines } from '../packAnswerTool.ts';
import {
  checksNow,
  roomSetupChecksSupport,
  roomSetupInterviewState,
  roomSetupSourceReady,
  unmetRequirements,
  type RoomSetupInterviewState,
  roomSetupInterviewEnabled,
} from './state.ts';

/**
 * Builds the part of the prompt that tells the lead how the room's set-up stands and what to do
 * about it. roomSetupBriefing is the way in and picks one of three forms: a short one for a plain
 * message, the full status block under the interview instructions, or the same block under the
 * closing ones. The small line functions each put one aspect into words, from accounts, checks,
 * crew, schedules and plan as they are at that moment; nothing is kept between calls. The
 * instructions tell the lead to go by the block alone, so a phrase that claims too much here
 * becomes a promise to the owner.
 */
const ROOM_SETUP_INTERVIEW_MARKER = '## Room setup';
/**
 * Caps only the lines printed by planOf; plannedJobs itself returns the full list.
 */
const MAX_JOBS = 6;
const MAX_ADDABLE_AGENTS = 8;

/**
 * Leans on the wording of the block: step 3 applies while sourceLine says "open", and a refusal
 * shows there as "declined for now". A card ends the turn because the next one starts from the
 * owner's message or from the receipt that continueRoomSetup submits after a click. Change the
 * words here and in the line functions together.
 */
const INTERVIEW = `## Setting up this room
You are getting this room ready with its owner, a busy person who runs a small business. The prompt is their message, or a receipt from the room (it was opened, an account was connected or declined). Answer in one to three plain sentences, without tool names or ids, and post one card in the same answer: that ends your turn. Do not repeat the card's text.
Go by the Room setup block, and leave out whatever is settled:
1. When the room was just opened, say who you are and what the room will do for them.
2. Ask what you need to know to do the work well (ask_setup_question): what matters most, what to leave alone. One to three questions in all.
3. While the source is open, offer to connect it (request_room_connection). Do not ask again for one that was declined.
4. Propose the goal, the rules and the rest on one card (propose_room_settings). When they want something different, propose again.
If they ask you something, answer it first. If they want to stop, call end_room_setup. Do none of the room's work yet, and never say that something is saved or connected unless the block does.`;

/**
 * Put after INTERVIEW, whose last sentence forbids the room's work during set-up; this is the
 * exception for rooms that have receipts.
 */
const RECEIPTS = 'Receipts may be booked at once, when the owner asks for it.';

/**
 * Raises the limit of three questions in INTERVIEW to five. The shape of `company` is not
 * explained here but in the lines of companyFormLines, which the block carries while the interview
 * is active.
 */
const RFP_INTERVIEW =
  'In this room, find out what they sell and to whom, what they would never bid, their registrations, contract sizes, where they deliver and how many days they need to respond; up to five questions are fine. Put the answers into `company` on the settings card.';

/**
 * Used for setup turns once the interview is no longer active. It still comes with the block, the
 * only source the lead may use for its summary.
 */
const CLOSING = `## Setup is over
The prompt is the owner's last word on the setup, or the room's receipt for it. Call no tools. Tell the owner in two or three plain sentences what is set up and what happens next, going only by the Room setup block.`;

/**
 * A template for the lead to read, not valid JSON: it shows alternatives with "or" and notes
 * between the values. Its keys are the field names that the settings card takes, such as the
 * products, certifications, dealBands and geography that saveCompany reads.
 */
const COMPANY_FORM =
  '{"products": "what they sell and to whom, 15 to 300 characters", "neverBid": "work that looks similar but they would never bid", "certifications": [], "dealBands": [], "noBidsUnderFloor": true for no bids under $50K, "geography": {"nationwide": true} or {"states": ["TX"]}, "minDaysToRespond": 7, 14 or 30}';

/**
 * Added only while the interview is active, so the shorter context for later changes does not ask
 * for such facts. saveCompany stores each pair as a fact of its own.
 */
const OTHER_FACTS =
  '- company.otherFacts, for whatever else they said that a proposal may state, such as name, address, license, insurance or references: [{"label": "Company name", "value": "..."}]';

const CHANGING =
  'When the owner asks to change the goal, the rules, the checks or when a job runs, propose just that with propose_room_settings.';

const CHANGING_RFP =
  'When the owner says what they sell, where they deliver or what they bid on, propose that as `company` with propose_room_settings, with firstPass if no scan has run yet.';

/**
 * JSON quoting escapes line breaks and quotation marks, so a name or goal with a line break cannot
 * pass for another line of the block. Two texts, IT and Audio, give "IT"; "Audio" and an empty
 * list gives none yet.
 */
const quoted = (texts: readonly string[]): string =>
  texts.map((text) => JSON.stringify(text)).join('; ') || 'none yet';

/**
 * Says why an open source is still open, or null when there is nothing to add. Without an adapter
 * the answer comes from the room's unmet requirements, otherwise from the saved accounts of that
 * integration.
 */
function roomSetupSourceDetail(workspaceId: string, { id, workContract }: ProgramDefinition): string | null {
  const adapter = workContract?.sourceAdapter;
  if (!adapter) {
    // Only the first unmet requirement is reported, so the lead has one thing to ask for at a
    // time.
    const [unmet] = unmetRequirements(workspaceId, id);
    if (unmet?.key.startsWith('source:'))
      return `${unmet.label}: no account but a file. Ask the owner to add it to a message here and to keep it for the room`;
    // An empty detail falls through to the status, with its underscores turned into blanks:
    // needs_setup would read "needs setup".
    return unmet ? `${unmet.label}: ${unmet.detail || unmet.status.replaceAll('_', ' ')}` : null;
  }
  const saved = listAccounts().filter((account) => integrationIdOf(account) === adapter.integrationId);
  // sourceLine asks for this only while the source is not past, so a usable account here means
  // that the room's own check is still to come. It has to be tested first, or a broken second
  // account could hide the working one.
  if (saved.some(isUsable))
    return 'an account is connected, but the room has not checked it can read from it yet (the card checks it)';
  const account = saved.find(({ revoked }) => !revoked);
  // No account is left at this point either because none was saved or because all of them are
  // revoked; the length tells the two apart, so that the lead does not present a disconnected
  // account as one that never existed.
  if (!account)
    return saved.length > 0
      ? 'the saved account was disconnected by the owner'
      : 'no account is connected yet';
  const name = quoted([account.name]);
  // Has to come before the lines below, which would call an account that is still connecting
  // broken and send the owner to sign in again.
  if (account.status === 'connecting') return `${name} is still connecting`;
  const trouble = account.status === 'needs_reauth' ? 'needs sign-in' : `status: ${account.status}`;
  return `${name} is saved but not working (${trouble}); the owner needs to sign in again on the card`;
}

/**
 * A declined source counts as past just like a connected one, so the declined flag is needed to
 * tell them apart. An open one could read: open (Mailbox) — no account is connected yet.
 */
function sourceLine(workspaceId: string, program: ProgramDefinition, state: RoomSetupInterviewState): string {
  if (!state.sourceLabel) return 'not needed';
  if (state.sourcePast) return `${state.sourceDeclined ? 'declined for now' : 'done'} (${state.sourceLabel})`;
  const detail = roomSetupSourceDetail(workspaceId, program);
  return `open (${state.sourceLabel})${detail ? ` — ${detail}` : ''}`;
}

function checksLine(workspaceId: string, programId: string): string {
  const support = roomSetupChecksSupport(workspaceId, programId);
  if (support === 'none') return 'not available in this room';
  // Points to the plan lines, so both contexts have to print planOf after this line.
  if (support === 'plan') return 'the jobs of the room plan below (jobTimes changes when they run)';
  // Asked only after the two cases above, so a room that runs on a plan gets its answer whether or
  // not a source is ready.
  if (!roomSetupSourceReady(workspaceId, programId)) return 'not available until the source is connected';
  return `${describeRoomSetupChecks(checksNow(workspaceId, programId))} (can be set to every 15, 30 or 60 minutes, every 4 hours, or daily at a time)`;
}

function teamLine(workspaceId: string, program: ProgramDefinition): string {
  const colleagues = colleaguesOf(workspaceId);
  const crew = listProgramRoomAgentIds(workspaceId, program.id).flatMap((id) => colleagues.get(id) ?? []);
  // Ids without a colleague entry have been dropped by now. If nobody is left, the personas of the
  // program's definition stand in, so the line still names a team.
  if (crew.length === 0) return program.personas.map(({ name }) => name).join(', ');
  if (!servedWithOneFace(program)) return crew.map(({ name }) => name).join(', ');
  // Several agents can share one persona, and the set then names it once: three agents behind one
  // persona give a single name. An agent without a persona keeps its own name.
  return [...new Set(crew.map((agent) => (personaForAgent(agent, program) ?? agent).name))].join(', ');
}

function firstPassLine(workspaceId: string, { id, workContract }: ProgramDefinition): string {
  const isReady = roomSetupSourceReady(workspaceId, id);
  // Planned jobs win over the readiness of the source, so a room with a plan never reads "no"
  // here.
  if (plannedJobs(workspaceId, id).length > 0) return 'yes — the jobs of the room plan, by themselves';
  if (!programOwnsRfpPipeline(id))
    return isReady ? `yes — ${workContract?.sourceLabel ?? 'the source'} review` : 'no';
  // The condition about what you sell matches applyRfpRoomSetup, which starts no scan without
  // products.
  return isReady
    ? 'yes — a first scan of the bid sources, once what you sell is known'
    : 'no (the bid sources cannot search yet)';
}

/** A room that checks nothing by itself may still have a workflow for every morning. */
function scheduleLines(workspaceId: string, { id, contributingPackIds }: ProgramDefinition): string[] {
  // Rooms with the bid pipeline report their morning scan in rfpSetupLines, and rooms with checks
  // or a plan in checksLine; a line here as well would describe a second schedule.
  if (programOwnsRfpPipeline(id) || roomSetupChecksSupport(workspaceId, id) !== 'none') return [];
  const schedules = contributingPackIds.flatMap(
    (packId) => findPackScheduledPlaybook(workspaceId, packId) ?? [],
  );
  return schedules.map(({ name, enabled, schedule }) => {
    const when = programScheduleLabel(schedule);
    return `- ${name}: ${enabled ? `runs ${when}` : `not on yet. The room asks the owner by itself whether to run it ${when}, so do not ask or promise it`}`;
  });
}

function rfpSetupLines(workspaceId: string): string[] {
  const { searchable, blockedReason } = programSearch().health(workspaceId);
  // Lists only what the owner has confirmed. A fact that still waits on a facts card does not
  // show, so the lead cannot treat it as settled.
  const facts = (category: string) =>
    quoted(
      listStateByCategory(workspaceId, category).state.flatMap(({ name, authority }) =>
        authority === 'user_confirmed' ? name : [],
      ),
    );
  const schedules = RFP_PACK_IDS.flatMap((packId) => findPackScheduledPlaybook(workspaceId, packId) ?? []);
  // One enabled schedule is enough for "on", since a single morning scan serves all the packs.
  const scan = schedules.some(({ enabled }) => enabled) ? 'on' : 'off';
  return [
    '- room: rfp',
    `- sources: ${searchable ? 'can search' : `blocked (${blockedReason ?? 'unknown'})`}`,
    `- what you sell: ${facts('products_services')}`,
    `- registrations: ${facts('certifications')}`,
    `- bid preferences: ${facts('bid_preferences')}`,
    `- morning scan: ${schedules.length > 0 ? scan : 'no RFP pack installed'}`,
  ];
}

function companyFormLines(): string[] {
  // The key none is added by hand in the line below, so the lead can record that the owner has no
  // registration. It makes the list non-empty, which saveCompany needs to mark the step.
  const keys = REGISTRATIONS.map(({ key, label }) => `${key} = ${label}`);
  return [
    `- registration keys (use these exact keys in company.certifications): ${keys.join(', ')}, none = None of these`,
    `- contract size bands (use these exact values in company.dealBands): ${DEAL_BANDS.join(', ')}`,
    `- form of company, with what you know: ${COMPANY_FORM}`,
  ];
}

/**
 * Keeps only the operational responsibilities, and gives an empty list for a room without a plan,
 * so callers can test the length alone.
 */
export const plannedJobs = (workspaceId: string, programId: string) =>
  operationalPlanOf(localStoredProgram(workspaceId, programId))?.responsibilities.filter(
    ({ kind }) => kind === 'operational',
  ) ?? [];

/**
 * The heading appears only together with jobs. The caller words each line: the interview also
 * shows the first work, the context for changes leaves it out.
 */
function planOf(
  workspaceId: string,
  programId: string,
  line: (job: ProgramRoomResponsibility) => string,
): string[] {
  const lines = plannedJobs(workspaceId, programId).slice(0, MAX_JOBS).map(line);
  return lines.length > 0 ? ["Room plan (from the owner's description):", ...lines] : [];
}

/**
 * Everyone in the workspace who is not in the room's crew yet. The result is not shortened here;
 * the renderer cuts it to MAX_ADDABLE_AGENTS for the prompt.
 */
export function addableAgents(workspaceId: string, programId: string) {
  const crew = new Set(listProgramRoomAgentIds(workspaceId, programId));
  return [...colleaguesOf(workspaceId).values()].filter(({ id }) => !crew.has(id));
}

export function renderRoomSetupInterviewContext(workspaceId: string, program: ProgramDefinition): string {
  const state = roomSetupInterviewState(workspaceId, program.id);
  const isRfp = programOwnsRfpPipeline(program.id);
  // A goal of blanks only is trimmed to an empty string, which below counts as no goal and reads
  // "none yet".
  const goal = readProgramCharterRow(workspaceId, program.id)?.goalText.trim();
  const hasRules = readExtras(workspaceId, program.id).standingRules.length > 0;
  // Matters only while the settings card is unresolved. It separates a card that lies before the
  // owner from one not posted yet, so the lead does not propose twice.
  const unanswered = state.openSettingsItemId ? 'open (waiting for the owner)' : 'not yet proposed';
  const planLines = planOf(
    workspaceId,
    program.id,
    ({ title, cadence, firstTask }) => `- ${title} — ${cadence.description}; first work: ${firstTask}`,
  );
  const agents = addableAgents(workspaceId, program.id)
    .slice(0, MAX_ADDABLE_AGENTS)
    .map(({ id, name, role }) => `${id} — ${name}${role ? `, ${role}` : ''}`);
  // The lines bound to state.active are those the lead needs for making proposals: first pass,
  // company form and agents who could join. They fall away after the interview, which leaves the
  // closing turn with plain status to report.
  return [
    ROOM_SETUP_INTERVIEW_MARKER,
    'Room setup — what is settled and what is open:',
    ...(state.completed ? ['- interview: finished (the owner accepted the settings card)'] : []),
    `- source: ${sourceLine(workspaceId, program, state)}`,
    `- settings card: ${state.settingsResolved ? 'answered' : unanswered}`,
    'Current settings:',
    `- goal: ${quoted(goal ? [goal] : [])}`,
    `- standing rules: ${hasRules ? 'as your guidelines have them' : 'none yet'}`,
    `- checks: ${checksLine(workspaceId, program.id)}`,
    `- team: ${teamLine(workspaceId, program)}`,
    ...packAnswerLines(workspaceId, program),
    ...scheduleLines(workspaceId, program),
    ...(state.active ? [`- first pass available after setup: ${firstPassLine(workspaceId, program)}`] : []),
    ...(isRfp ? rfpSetupLines(workspaceId) : []),
    ...(isRfp && state.active ? [...companyFormLines(), OTHER_FACTS] : []),
    ...planLines,
    ...(state.active && agents.length > 0
      ? [`Existing agents that could join (id — name, role): ${agents.join('; ')}`]
      : []),
  ].join('\n');
}

/** What a proposed change builds on. The goal and the rules stand in the prompt of every turn. */
const renderChangeContext = (workspaceId: string, program: ProgramDefinition): string =>
  [
    ROOM_SETUP_INTERVIEW_MARKER,
    CHANGING,
    `- checks: ${checksLine(workspaceId, program.id)}`,
    ...packAnswerLines(workspaceId, program),
    ...planOf(workspaceId, program.id, ({ title, cadence }) => `- ${title} — ${cadence.description}`),
    ...(programOwnsRfpPipeline(program.id)
      ? [CHANGING_RFP, ...rfpSetupLines(workspaceId), ...companyFormLines()]
      : []),
  ].join('\n');

/** For the turns that are offered the set-up tools, which rely on the block. */
export function roomSetupBriefing(
  workspaceId: string,
  programId: string,
  inputs: RoomRunInputs,
): string | undefined {
  const { roomRequestKind: kind, roomBackground, roomTarget } = inputs;
  // Background work and requests aimed at a target are no plain messages and get no briefing, even
  // though their kind may be conversation.
  const isMessage = kind === 'conversation' && !roomBackground && !roomTarget;
  // Holds the program only if all the conditions are met; otherwise it is false or undefined, and
  // the check below ends both the same way.
  const program =
    (kind === 'setup' || isMessage) &&
    roomSetupInterviewEnabled(workspaceId) &&
    localProgramDefinition(workspaceId, programId);
  if (!program) return undefined;
  // submitOwnerRequest turns a plain message into a setup request while the interview runs, so one
  // that arrives here as conversation gets the short context for changes.
  if (isMessage) return renderChangeContext(workspaceId, program);
  const block = renderRoomSetupInterviewContext(workspaceId, program);
  if (!roomSetupInterviewState(workspaceId, programId).active) return `${CLOSING}\n\n${block}`;
  // The last two entries are false in rooms they do not apply to, and the filter below removes
  // them before joining, so the word "false" never reaches the prompt.
  const instructions = [
    INTERVIEW,
    programOwnsRfpPipeline(programId) && RFP_INTERVIEW,
    roomHasReceipts(workspaceId, programId) && RECEIPTS,
  ];
  return `${instructions.filter(Boolean).join('\n')}\n\n${block}`;
}
