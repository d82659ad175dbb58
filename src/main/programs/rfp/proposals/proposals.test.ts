/*
 * Runs proposals from start to finished document, with the real engine, a test database, prepared
 * model answers and a web server of the test's own. Most tests start or admit a run, wait for a
 * status, and then look at the document, the room, or the prompts that the models received. Others
 * call the source readers directly, without a run. The tests share the room, the page behind URL
 * and the interfere hook, which are set up anew before each of them.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { storeNamedCredential } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, rfpScanAssessments, timestamp } from '#main/db/index.ts';
import { getArtifact } from '#main/documents/index.ts';
import { answerRun, readRun } from '#main/engine/index.ts';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { captureStateEntity } from '#main/knowledge/index.ts';
import { addAgent, addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { computeRecentScans } from '#main/rooms/workspace/index.ts';
import { listProgramRoomRequests } from '#main/rooms/requests/index.ts';
import { askRoom, requestReaches, useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { answerAboutProposal } from '#tests/support/standIns/offline/proposals.ts';
import { send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { requireOpportunity } from '../opportunities/opportunityRows.ts';
import { readPilotSourceDocument } from '../sources/readPilotSourceDocument.ts';
import { mineRequirementsFromSolicitation } from '../sources/requirements.ts';
import { provideRfp } from '../startRfp.ts';
import { admitRfpProposalRun } from './admission.ts';
import { addOpportunity, NOTICE, requestOf } from './proposals.fixture.ts';
import { listRfpProposalDraftTasks, listRfpProposals, startRfpProposalDraft } from './roomDrafts.ts';
import { solicitationSource } from './sources/solicitation.ts';
import { proposalPackageOf } from './stageResults.ts';
import { startRfpProposalTool } from './startRfpProposalTool.ts';

useTestDatabase();
const web = useWebStandIn();
/** Answers in the place of the offline drafter, where it answers anything. */
let interfere: (prompt: string) => string | undefined;
/**
 * The hook is looked up at each call, so a test can change the answers while a run is going on.
 * Only undefined passes a prompt on to the usual drafter; prompts that this one doesn't know get a
 * plain "Done."
 */
const { models, restart } = useRoomRuns({
  answer: ({ prompt }) => [interfere(prompt) ?? answerAboutProposal({ prompt }) ?? 'Done.'],
});

const workspaceId = 'default';
const URL = 'https://bids.example/cameras';
let room: ReturnType<typeof addRoom>;
let stop: () => void;

beforeEach(() => {
  // Without this the answers of one test would carry over into the next.
  interfere = () => undefined;
  addAgent('penny', { name: 'Federal RFP Scout' });
  room = addRoom({ programId: 'rfp' });
  stop = provideRfp();
  // Served anew each time, because several tests put another page at this address.
  web.serve(URL, send(NOTICE, 'text/plain'));
});
afterEach(() => stop());

/**
 * Asks again until the status fits, for up to 25 seconds. The thrown message carries the run's own
 * error, so a test that times out shows why the run went wrong.
 */
const reaches = (runId: string, status: RunStatus) =>
  vi.waitFor(() => {
    const run = readRun(runId)!;
    if (run.status !== status) throw new Error(`The run is ${run.status}: ${run.error}`);
    return run;
  }, 25_000);
/**
 * The client request id stands for one click: the same id again means the same start, another id
 * may mean a new draft.
 */
const start = (opportunityId: string, clientRequestId = 'click') =>
  startRfpProposalDraft({ workspaceId, opportunityId, clientRequestId });
/**
 * Each stage payload has this key through materialOf, so the calls of a room's agent are not
 * counted.
 */
const stageCalls = () => models.requests.filter(({ prompt }) => prompt.includes('"solicitationLimits"'));
/**
 * Only a review sends the draft as a string. In a repair the key is followed by a list, so the
 * opening quote makes the difference.
 */
const isReview = (prompt: string) => prompt.includes('"draft":"');

it("drafts from the notice and the confirmed facts, repairs once, and gives the room the opportunity's document", async () => {
  // Of the three facts only this one may reach the models. The next is merely observed, and the
  // third is confirmed but a bid policy, which is the company's own business.
  captureStateEntity({ workspaceId, type: 'product', name: 'RoadEye cameras', authority: 'user_confirmed' });
  captureStateEntity({ workspaceId, type: 'certification', name: 'Rumoured licence', authority: 'observed' });
  captureStateEntity({
    workspaceId,
    type: 'bid_policy',
    name: 'No traffic cameras under a 40% margin',
    authority: 'user_confirmed',
  });
  const id = addOpportunity({ url: URL, stage: 'pursuing', feedItemId: 'card-1' });
  const { runId } = await start(id);
  // Another click while the run is under way joins it, even with a different client id.
  expect(await start(id, 'second click')).toMatchObject({ runId, deduplicated: true });
  await reaches(runId, 'completed');

  const { stage, proposalArtifactId } = requireOpportunity(id);
  const document = getArtifact(proposalArtifactId!)!;
  const text = markdownOf(document.content, document.contentFormat);
  expect(stage).toBe('drafting');
  expect(document.citations).toMatchObject([{ result: { kind: 'record', id: 'card-1' } }]);
  // The pattern also checks the order: the note on top, then a subheading, the confirmed product
  // and the deadline from the notice.
  expect(text).toMatch(/Draft for human review[^]*### Phases[^]*RoadEye cameras[^]*within six months/);
  expect(text).not.toContain('leading supplier');
  // Reading the requirements, two parts of the draft, a review, a repair and a second review make
  // six.
  expect(stageCalls()).toHaveLength(6);
  // Looks through whole request bodies, not just prompts, so a list of tools offered to a stage
  // would be found as well.
  expect(JSON.stringify(stageCalls().map(({ body }) => body))).not.toMatch(
    /Rumoured|40% margin|"tools":\[\{/,
  );
  expect(listProgramRoomRequests(workspaceId, 'rfp')).toMatchObject([
    {
      state: 'completed',
      execution: { actor: { name: 'Federal RFP Scout' } },
      artifact: { id: document.id },
      output: expect.stringContaining('March 3, 2031'),
    },
  ]);
  // A draft is a run of the same program, but it must not show up among the scans.
  expect(computeRecentScans(workspaceId, 'rfp')).toEqual([]);
  expect(readRun(runId)!.cost).toBeGreaterThan(0);
  expect(listRfpProposals(workspaceId)).toMatchObject([{ opportunityId: id, artifactId: document.id }]);

  // The facts have changed, yet it is the same start; a new one is a new draft.
  captureStateEntity({ workspaceId, type: 'capability', name: 'Night work', authority: 'user_confirmed' });
  // The client id decides, not the facts: the finished run comes back and nothing is drafted
  // again.
  expect(await start(id)).toEqual({ runId, status: 'completed', deduplicated: true });
  const again = await start(id, 'later');
  await reaches(again.runId, 'completed');
  // The list holds one task for the opportunity, that of the latest run.
  expect(listRfpProposalDraftTasks(workspaceId)).toMatchObject([{ runId: again.runId, status: 'completed' }]);
});

it('asks for a notice that it cannot read, and takes the answer after a restart', async () => {
  // The page answers with a sign-in and status 403, so there is no notice to draft from and the
  // run has to ask.
  web.serve(URL, send('Sign in', 'text/html', 403));
  const { runId } = await start(addOpportunity({ url: URL }));
  await reaches(runId, 'awaiting_input');
  await restart();
  // Read again after the restart, since the answer must name the question that is open now.
  const { pendingInput } = await reaches(runId, 'awaiting_input');
  expect(JSON.stringify(pendingInput)).toContain('bids.example needs a sign-in or blocks automated readers');

  const tell = (inputId: unknown, answer: string) =>
    answerRun({ runId, inputId: String(inputId), answer: JSON.stringify({ answer }) });
  tell(pendingInput!.inputId, 'ok go');
  // The old question may still be there just after the answer, so this waits for one with another
  // id.
  const askedAgain = await vi.waitFor(() => {
    const next = readRun(runId)!.pendingInput;
    if (!next || next.inputId === pendingInput!.inputId) throw new Error('The run has not asked again');
    return next;
  }, 25_000);
  expect(JSON.stringify(askedAgain)).toContain("Your answer doesn't say yet what the buyer requires");

  // This time the answer is the notice itself, which is enough to draft from.
  tell(askedAgain.inputId, NOTICE);
  await reaches(runId, 'completed');
  expect(proposalPackageOf(runId)?.markdown).toContain('| The contractor shall install');
});

it.each([
  ['40 signs for nine parks, set up by May, with three references', true],
  ['The town wants new park signs', true],
  ['I have no idea, please just try it once more today', false],
])('takes the scope in the words of an owner: %s', async (answer, isEnough) => {
  // The request has neither a link nor a text, so the owner's answer is all there is to judge. A
  // null source means that it was not enough.
  const { source } = await solicitationSource(requestOf({}, null), answer, AbortSignal.timeout(60_000));
  expect(source !== null).toBe(isEnough);
});

it('tells a repeated admission of the failure, and a retry pays for no finished stage again', async () => {
  // "fine" is not a verdict that the schema knows, so the review fails while the stages before it
  // have finished.
  interfere = (prompt) => (isReview(prompt) ? '{"verdict": "fine"}' : undefined);
  const { runId } = await admitRfpProposalRun(requestOf());
  expect((await reaches(runId, 'failed')).error).toBe('Proposal stage returned invalid JSON');
  // The same request finds its failed run again and starts no new one. The same request id with
  // another instruction is refused, as the next check shows.
  expect(await admitRfpProposalRun(requestOf())).toEqual({ runId, status: 'failed', deduplicated: true });
  await expect(admitRfpProposalRun(requestOf({ instruction: 'Shorter.' }))).rejects.toThrow('already bound');

  interfere = () => undefined;
  // Counted before the retry, so that the slice below holds only the calls that the retry makes.
  const paid = stageCalls().length;
  executionEngine.resumeFromStep(runId, '', 'retry');
  const { outputs } = await reaches(runId, 'completed');
  // A review, a repair and a second review. The reading and both drafting parts are missing from
  // the list, so their results were reused.
  expect(
    stageCalls()
      .slice(paid)
      .map(({ prompt }) => isReview(prompt)),
  ).toEqual([true, false, true]);
  // It came by mail: neither the room nor the run's answer gets any of it.
  expect(listRfpProposals(workspaceId)).toEqual([]);
  expect(JSON.stringify(outputs)).not.toContain('March 3');
});

it('gives the owner a draft with what it leaves unanswered on top, whatever the reviewer says', async () => {
  // The reviewer passes everything, and the drafter's answers lose their citations. Only the
  // code's own checks are left to notice the open requirement.
  interfere = (prompt) =>
    isReview(prompt)
      ? '{"verdict":"pass"}'
      : answerAboutProposal({ prompt })?.replace(/"citations":\[.*\]/, '"citations":[]');
  const id = addOpportunity({ url: URL });
  const { runId } = await start(id);
  await reaches(runId, 'completed');
  const { markdown, notes } = proposalPackageOf(runId)!;
  // No # may stand between the title and the point, so the point must be in that section and not
  // under a later heading.
  expect(markdown).toMatch(/Settle these points[^#]*\n- Not answered yet: The contractor must hold ISO 9001/);
  expect(notes).toContainEqual(expect.stringContaining('Not answered yet'));
  expect(requireOpportunity(id).proposalArtifactId).toBeTruthy();
});

it('goes on after the application was closed in the middle of a stage', async () => {
  // Holds the first stage open for a minute, long enough for the restart to come in the middle of
  // it.
  models.reply({ pause: 60_000 });
  const { runId } = await admitRfpProposalRun(requestOf());
  // Waits until the call has gone out; a restart before that would not interrupt a stage.
  await vi.waitFor(() => expect(stageCalls()).toHaveLength(1), 25_000);
  await restart();
  // After the restart the run may be interrupted or already going again. It is resumed by hand
  // only in the first case.
  if (readRun(runId)?.status === 'interrupted') executionEngine.resumeRun(runId);
  await reaches(runId, 'completed');
});

it("starts one draft from the owner's message, and tells the agent what has become of it", async () => {
  const answers: unknown[] = [];
  // Wraps the real tool, so that one call by the agent becomes three starts in the same message
  // and context: one, a repetition, and one after the first run was cancelled.
  useTool({
    ...startRfpProposalTool,
    async execute(input, context) {
      const call = () => startRfpProposalTool.execute(input, context) as Promise<{ runId: string }>;
      const first = await call();
      answers.push(first, await call());
      executionEngine.cancelRun(first.runId);
      answers.push(await call());
      // The agent gets the answer of the first start, whose run is cancelled by then.
      return first;
    },
  });
  const id = addOpportunity({ url: URL, solicitationNumber: 'CC-31' });
  // The reference is in lower case on purpose: CC-31 has to be found all the same.
  models.reply({ calls: [{ name: 'start_rfp_proposal', input: { opportunityRef: 'cc-31' } }] });
  await requestReaches(room, askRoom(room, 'Draft CC-31'));
  const [first, repeated, afterCancel] = answers as { runId: string }[];
  expect(repeated).toEqual(first);
  // Only a cancelled run makes room for another from the same message; the repetition above got
  // the first one back.
  expect(afterCancel!.runId).not.toBe(first!.runId);
  await reaches(afterCancel!.runId, 'completed');
  // The owner's request for a draft also settles the decision to bid.
  expect(requireOpportunity(id)).toMatchObject({ stage: 'drafting', bidDecision: 'bid' });
});

it("drafts from HigherGov's listing when its documents are closed, and says so in the document", async () => {
  // No page is served for this address and the opportunity has no link of its own, so the
  // description is the only text left.
  const attachmentUrls = ['https://www.highergov.com/api-external/document/?related_key=r1'];
  const { runId } = await start(
    addOpportunity({ payload: { attachmentUrls, description: `${NOTICE}\n${NOTICE}` } }),
  );
  await reaches(runId, 'completed');
  expect(proposalPackageOf(runId)?.markdown).toContain(
    "> Drafted from the data provider's listing description",
  );
});

it.each([
  ['closed', send('Sign in', 'text/html', 403)],
  ['only a summary', send(`${'Cameras are wanted for the county. '.repeat(7)}`, 'text/plain')],
])('knows every demand that the searches have read, though the page is %s', async (_, page) => {
  // Replaces the full notice from beforeEach, so the demands can only come from what the searches
  // have stored.
  web.serve(URL, page);
  // The listing breaks off in the middle of a word, and the last checks make sure that this
  // shorter copy is not used.
  const listed = 'Clark County seeks a supplier of traffic cameras for forty intersections, with soft…';
  const dedupKey = 'rfp:cameras';
  const evidence = [
    {
      sourceTool: 'source_notice_text',
      content: `${NOTICE}\n${NOTICE}\nBids go to the purchasing office of the county, in a sealed envelope that names the project.`,
    },
  ];
  const row = { id: 'a', ordinal: 1, scanId: 's', candidateId: 'c', sourceRevision: 1, profileHash: 'p' };
  // The assessment belongs to the opportunity through publicationKey, which equals the dedupKey
  // given below.
  getDb()
    .insert(rfpScanAssessments)
    .values({
      ...row,
      workspaceId,
      policyVersion: 'v',
      judgmentJson: {},
      resultJson: { publicationKey: dedupKey, evidence },
      createdAt: timestamp(),
    })
    .run();
  const id = addOpportunity({ url: URL, dedupKey, payload: { description: listed } });
  const { source } = await solicitationSource(
    requestOf({ opportunityId: id, solicitation: { title: 'Cameras', url: URL, inlineText: null } }),
    '',
    AbortSignal.timeout(60_000),
  );
  // The stored evidence has the notice twice, yet each demand may come up only once.
  expect(source?.content.match(/must hold ISO 9001/g)).toHaveLength(1);
  expect(source?.content).not.toContain('with soft…');
  // The two are the sentence with shall and the one with must. The repeated notice adds none.
  expect(await mineRequirementsFromSolicitation(id)).toMatchObject({ total: 2 });
});

it("drafts from HigherGov's documents with the owner's key, which no run keeps", async () => {
  const service = `http://127.0.0.1:${web.env.TAVRIN_STAND_IN_WEB_PORT}`;
  // Sends the calls for documents to the test's own server, though the attachment links name the
  // public service.
  vi.stubEnv('HIGHERGOV_API_URL', service);
  // What provide returns is run at the end of the test and takes this keychain away again.
  onTestFinished(provide(keychain, testKeychain()));
  storeNamedCredential(workspaceId, `mcp:${RFP_APIS_MCP_ID}:highergov.api`, 'apiKey', 'owners-key');
  // The first file has no text. The check on the prompt expects RFP.pdf as doc1, so such a file
  // doesn't use up a number.
  const results = [
    { file_name: 'Scan.pdf', text_extract: null },
    { file_name: 'RFP.pdf', text_extract: NOTICE },
  ];
  // The key is part of the served address, so the documents are found only if the stored key was
  // really sent.
  web.serve(
    `${service}/api-external/document/?api_key=owners-key&related_key=r2&page_size=20`,
    send(JSON.stringify({ results }), 'application/json'),
  );
  const attachmentUrls = ['https://www.highergov.com/api-external/document/?related_key=r2'];
  const { runId } = await start(addOpportunity({ payload: { attachmentUrls } }));
  const run = await reaches(runId, 'completed');
  // The prompt is JSON, so the line break shows up as a backslash and an n.
  expect(stageCalls()[0]?.prompt).toContain('[text_segment:doc1-1]\\nFile: RFP.pdf');
  // Looks through the run as it is stored and each request to a model.
  expect(JSON.stringify([run, models.requests.map(({ body }) => body)])).not.toContain('owners-key');
});

it('reads a page or a Word file behind a link, and nothing private', async () => {
  const { buffer } = await exportMarkdownToDocx(NOTICE, 'Notice');
  web.serve('https://bids.example/notice.docx', (response) => void response.end(buffer));
  web.serve(URL, send(`<html><body><main><p>${NOTICE}</p></main></body></html>`, 'text/html'));
  for (const url of [URL, 'https://bids.example/notice.docx'])
    expect((await readPilotSourceDocument(url)).content).toMatch(
      /^\[text_segment:1\][^]*forty intersections/,
    );
  // A loopback address is refused by name, before the kind of content matters.
  await expect(readPilotSourceDocument('http://127.0.0.1/notice')).rejects.toThrow('public');
  // The same page could be read above; with a limit of 50 bytes it is refused with a code that
  // callers can check.
  await expect(readPilotSourceDocument(URL, { maxBytes: 50 })).rejects.toMatchObject({ code: 'too_large' });
});
