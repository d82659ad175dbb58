import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { getDb, rfpScanObservations } from '#main/db/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { installSolutionPack, waitForPackConnections } from '#main/packs/installPack.ts';
import { runEmailPilotCycle } from '#main/programs/rfp/pilot/worker.ts';
import { FEDERAL_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { OWNER, type Mail } from '../support/standIns/gmail/mailbox.ts';
import { startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import { startRfpStandIns } from '../support/standIns/rfpStandIns.ts';
import { startWebStandIn } from '../support/standIns/web/webStandIn.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
const RITA = 'rita@signworks.example';
const SIGNS = 'Wayfinding signs for the county parks';
const NOTICES = [
  {
    id: '201',
    title: SIGNS,
    text: 'The contractor shall make and install forty signs at the trailheads of nine parks.',
    dueIn: 30,
    naics: '339950',
    state: 'TX',
  },
];

const gmail = new GmailStandIn();
let app: TestApp;
let outside: { stop: () => unknown }[] = [];

beforeAll(async () => {
  const [models, sources, web] = await Promise.all([
    startModelStandIns({ answer: answerFriendly }),
    startRfpStandIns(NOTICES),
    startWebStandIn(),
    gmail.start(),
  ]);
  outside = [models, sources, web, gmail];
  const flags = { TAVRIN_OFFLINE: '1', TAVRIN_ROOM_SETUP_INTERVIEW: '0' };
  app = await testApp({
    signedIn: true,
    env: { ...models.env, ...sources.env, ...web.env, ...gmail.env, ...flags },
  });
  await app.page.setViewport({ width: 1280, height: 800 });
  await preloadMarkdownConversion();
  upsertUserProfile({
    workspaceId,
    company: 'Lindqvist Signworks',
    profileText: 'We make signs and banners.',
  });
  for (const source of ['govcon.api', 'highergov.api'])
    storeNamedCredential(workspaceId, `mcp:${RFP_APIS_MCP_ID}:${source}`, 'apiKey', `key-of-${source}`);
  installSolutionPack(FEDERAL_RFP_PACK.id, workspaceId);
  await Promise.all([waitForPackConnections(FEDERAL_RFP_PACK, workspaceId), connectOffline(app.dataDir)]);
});

afterAll(async () => {
  await app.stop();
  for (const standIn of outside) await standIn.stop();
});

const WALL = 'aside[aria-label=Wall]';
const section = (title: string) => `${WALL} section[aria-label="${title}"]`;
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read);
const see = (text: string, where = WALL) =>
  eventually(() =>
    app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n')),
  ).toContain(text);

/** By keyboard: a toast may lie over the control. */
async function focus(name: string, within = WALL) {
  const reach = (found: Element[], wanted: string) => {
    const control = found.find(
      (one) =>
        one.textContent.includes(wanted) ||
        one.ariaLabel?.includes(wanted) ||
        [...((one as HTMLInputElement).labels ?? [])].some((label) => label.textContent.includes(wanted)),
    ) as HTMLElement | undefined;
    control?.focus();
    return control !== undefined && control === document.activeElement;
  };
  const controls = `${within} :is(a, input, button:enabled:not([aria-disabled]))`;
  await eventually(() => app.page.$$eval(controls, reach, name)).toBe(true);
}
async function press(name: string, within = WALL) {
  await focus(name, within);
  await app.page.keyboard.press('Enter');
}
async function fill(label: string, text: string) {
  await focus(label);
  await app.page.keyboard.sendCharacter(text);
}

const { mailbox } = gmail;
const write = (from: string, text: string, inReplyTo: Mail) =>
  mailbox.receive({ from, to: OWNER, text, inReplyTo, at: Math.max(mailbox.now(), inReplyTo.at + 1) });

/** The pilot's poll comes every half minute; the test does not wait for it. */
async function mailSent(isIt: (mail: Mail) => boolean): Promise<Mail> {
  await eventually(async () => {
    await runEmailPilotCycle(workspaceId);
    return mailbox.sent.some(isIt);
  }).toBe(true);
  return mailbox.sent.find(isIt)!;
}
const answerTo = ({ messageId }: Mail) => mailSent((mail) => mail.header('In-Reply-To') === messageId);

test('the owner switches on the mail pilot, gets a digest and is answered, and a stranger is not', async () => {
  const { page } = app;
  await openScreen(page, '/programs/rfp?wall=channels');
  await fill('Send from', OWNER);
  await fill('Send to', RITA);
  await press('Save');
  await press('Send confirmation email');
  const invitation = await mailSent(({ to }) => to === RITA);
  await see(`Reply “Yes” from ${RITA}`);
  write('mallory@elsewhere.example', 'Yes', invitation);
  await runEmailPilotCycle(workspaceId);
  await see('Send it again');
  write(RITA, 'Yes', invitation);
  await runEmailPilotCycle(workspaceId);

  await press('Searches and summaries');
  await press('Search daily at');
  await page.waitForSelector('[role=option]:focus');
  await page.keyboard.press('Home');
  await page.waitForSelector('[role=option]:focus ::-p-text(12:00 AM)');
  await page.keyboard.press('Enter');
  await press('Save', section('Searches and summaries'));
  await page.waitForSelector(`${section('Searches and summaries')} [type=submit]:disabled`);
  await focus('Send and answer email');
  await page.keyboard.press('Space');
  await see('Next search:');
  const digest = await mailSent(({ subject }) => subject.includes('new opportunit'));
  expect(digest.to).toBe(RITA);
  const [, ref = ''] = new RegExp(`(RFP-\\d+): ${SIGNS}`).exec(digest.text) ?? [];
  expect(ref).not.toBe('');
  // Two sources gave the same notice.
  const signs = getDb()
    .select()
    .from(rfpScanObservations)
    .all()
    .filter(({ fieldsJson }) => fieldsJson.title === SIGNS);
  expect(new Set(signs.map(({ sourceId }) => sourceId))).toEqual(new Set(['govcon.api', 'highergov.api']));
  expect(digest.text.split(`: ${SIGNS} (`)).toHaveLength(2);
  await press('Emails from Tavrin');
  await press(`Read ${digest.subject}`);
  const frame = await page.waitForSelector('[role=dialog] iframe');
  await eventually(async () =>
    (await frame?.contentFrame())?.evaluate(() => document.body.innerText),
  ).toContain(SIGNS);
  await expectAccessible(page);
  await page.keyboard.press('Escape');

  write('mallory@elsewhere.example', `Draft ${ref}`, digest);
  const answer = await answerTo(write(RITA, `When is ${ref} due?`, digest));
  expect(answer).toMatchObject({ to: RITA, threadId: digest.threadId, text: expect.stringContaining(SIGNS) });
  await see(`When is ${ref} due?`, section('Emails to Tavrin'));
  await see('Answered', section('Emails to Tavrin'));
  expect(await page.$$(section('Proposals'))).toEqual([]);

  const accepted = await answerTo(write(RITA, `Draft ${ref}`, digest));
  expect(accepted.text).toContain('Got it');
  await press('Proposals');
  await see(`${ref}, version 1`, section('Proposals'));
  expect(mailbox.sent.map(({ to }) => to)).not.toContain('mallory@elsewhere.example');
  await expectAccessible(page);
}, 480_000);
