/*
 * Drives the chat screen in a browser page against a main process whose answers each test sets by
 * procedure name. `openChat` renders the view and returns the recorded calls, so a test can check
 * both what the owner sees and what was sent. Many tests hold an answer back in a promise and
 * settle it later, to put a change of chat or screen between a request and its reply. Tests share
 * the UI store, the texts kept in memory and `localStorage`, so the order of steps within a test
 * matters.
 */
import { useState } from 'react';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { forgetFieldTexts } from '#renderer/shell/unsentWork.ts';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import '#renderer/styles.css';
import { ChatInput } from '../composer/ChatInput.tsx';
import { useChatSessionContext } from '../session/chatSessionContext.ts';
import { ChatSessionProvider } from '../session/ChatSessionProvider.tsx';
import { registerFormTemplate } from '../session/formTemplates.ts';
import { ChatView } from './ChatView.tsx';

const now = new Date().toISOString();
const session = { id: 's1', title: 'Late invoices', agentId: null, incognito: false, updatedAt: now };
/**
 * A stored message of chat `s1`, with its trace present but empty; `more` overrides any field.
 */
const message = (id: string, role: string, content: string, more = {}) => ({
  id,
  sessionId: 's1',
  role,
  content,
  createdAt: now,
  executionTrace: null,
  traceOmitted: false,
  ...more,
});
/**
 * The replay of a turn that is still under way. Tests that answer with it expect the Stop button,
 * and the default answer `null` means that no turn runs.
 */
const running = { sequence: 3, accumulatedText: 'Four customers', events: [], pendingPanel: null };
const odile = { id: 'odile', name: 'Odile', role: 'Bookkeeping', avatar: '', status: 'active' };

/**
 * Taken from the helper's own parameter, so the two cannot drift apart.
 */
type Answers = NonNullable<Parameters<typeof renderInWindow>[1]>['answers'];

/** The view with a message that was written elsewhere, until it takes it up. */
function AskedChat({ message }: { message: string | undefined }) {
  // Clearing the request once it is consumed is what a real parent has to do as well.
  const [request, setRequest] = useState(message === undefined ? undefined : { message });
  return <ChatView pendingRequest={request} onPendingRequestConsumed={() => setRequest(undefined)} />;
}

/**
 * The answers of a test are spread last and so replace the defaults, which describe one titled
 * chat, no messages and no running turn. `asked` is a message from another screen. The function
 * returns only when the message field is visible, so tests can type at once.
 */
async function openChat(answers: Answers = {}, asked?: string) {
  const { screen, main } = await renderInWindow(
    <div className="flex h-200 w-300 flex-col">
      <AskedChat message={asked} />
    </div>,
    {
      answers: {
        'settings.getApiKeyStatus': () => ({ anthropic: true, openai: false, google: false }),
        'settings.getAssistantPersona': () => ({ name: 'Pim', avatar: '' }),
        'settings.getUserProfile': () => ({ name: '', avatar: '' }),
        'auth.getStatus': () => ({ tier: 'registered', user: null, methods: {} }),
        'agents.list': () => [odile],
        'playbooks.list': () => [],
        'knowledgeDocs.list': () => [],
        'skills.list': () => [],
        'todos.list': () => [],
        'chat.listSessions': () => [session],
        'chat.getMessages': () => [],
        'chat.getStreamReplay': () => null,
        'chat.createSession': () => ({ ...session, id: 's2', title: 'New Chat' }),
        'chat.sendMessage': () => ({ userMessageId: 'm1', queued: false }),
        ...answers,
      },
    },
  );
  // Filters the calls anew each time, so that polling sees later ones. A procedure that was not
  // called gives an empty list.
  const inputs = (path: string) => main.calls.filter((call) => call.path === path).map(({ input }) => input);
  const field = screen.getByRole('combobox', { name: 'Message' });
  await expect.element(field).toBeVisible();
  return { screen, main, inputs, field };
}

// The width is enough for list, chat and reasoning side by side. Both the store and the remembered
// texts outlive a rendered view, so they are set back before each test.
beforeEach(async () => {
  await page.viewport(1200, 800);
  forgetFieldTexts();
  useUIStore.setState({ activeChatSessionId: 's1', insightsPanelOpen: true });
});

describe('a draft', () => {
  // Together with `s1` these make three chats, of which only `s3` is incognito.
  const others = [
    { ...session, id: 's2', title: 'Van insurance' },
    { ...session, id: 's3', title: 'Private', incognito: true },
  ];
  const answers = { 'chat.listSessions': () => [session, ...others] };
  // Each row has two buttons, named for instance "Van insurance" and "Van insurance: options". The
  // lookahead refuses a colon after the title and so leaves only the first.
  const choose = (title: string) => page.getByRole('button', { name: new RegExp(`${title}(?!:)`) }).click();

  // The same field locator is used throughout: its value changes because the chat behind it does.
  it('stays in its chat and outlasts the window, unless the chat is incognito', async () => {
    const { screen, field } = await openChat(answers);
    await field.fill('About the invoices');
    await choose('Private');
    await expect.element(field).toHaveValue('');
    await field.fill('A secret');
    await choose('Late invoices');
    await expect.element(field).toHaveValue('About the invoices');
    await choose('Private');
    await expect.element(field).toHaveValue('A secret');
    expect(JSON.stringify(localStorage)).not.toContain('secret');

    // Unmounting alone would leave the texts in memory. With those forgotten as well, only
    // `localStorage` can bring a draft back.
    await screen.unmount();
    // As in a new window.
    forgetFieldTexts();
    // The store still names the incognito chat, so that is the one that opens, and its draft is
    // gone.
    const again = await openChat(answers);
    await expect.element(again.field).toHaveValue('');
    await choose('Late invoices');
    await expect.element(again.field).toHaveValue('About the invoices');
    await userEvent.keyboard('{Enter}');
    await expect.element(again.field).toHaveValue('');
    // A copy is kept until the message has arrived.
    await expect.poll(() => JSON.stringify(localStorage)).not.toContain('invoices');
  });

  it.each([
    { arrived: true, offered: '' },
    { arrived: false, offered: 'Pay the baker' },
  ])(
    'is offered again after its window ended only if it never arrived: $arrived',
    async ({ arrived, offered }) => {
      // A message whose sending had begun when its window ended, together with where it was meant
      // to go.
      const ended = {
        content: 'Pay the baker',
        mentions: [],
        excludedContextIds: [],
        to: { workspaceId: 'default', sessionId: 's1', sentAt: now },
      };
      // The key names the workspace, the chat and a window other than this one, which is how a
      // copy left behind looks.
      const key = 'tavrin-draft:default:s1:sending:an-older-window:1';
      localStorage.setItem(key, JSON.stringify(ended));
      const { field, inputs } = await openChat({ ...answers, 'chat.hasArrived': () => arrived });
      // The copy is cleared away in both cases. What differs is whether its text is offered in the
      // field again.
      await vi.waitFor(() => expect(localStorage.getItem(key)).toBeNull());
      expect(inputs('chat.hasArrived')).toEqual([{ ...ended.to, content: 'Pay the baker' }]);
      await expect.element(field).toHaveValue(offered);
    },
  );

  // The draft that asked for the file is the one of no chat yet, and a file that comes late must
  // find it there.
  it('gets the file that was picked for it, whichever chat is open by then', async () => {
    useUIStore.setState({ activeChatSessionId: null });
    // Keeps the file picker open until the test has moved on to another chat.
    const picked = Promise.withResolvers();
    const { screen, inputs } = await openChat({
      ...answers,
      'artifacts.pickAndUpload': () => picked.promise,
    });
    await screen.getByRole('button', { name: 'Attach a file' }).click();
    await vi.waitFor(() => expect(inputs('artifacts.pickAndUpload')).toHaveLength(1));
    await choose('Van insurance');
    const files = [{ id: 'prices', name: 'Prices' }];
    picked.resolve({ canceled: false, files, failures: [], pendingDocx: [] });
    // The stored name shows that the file has been taken in. Without this wait, the check that the
    // open chat does not mention it could pass too early.
    await vi.waitFor(() => expect(JSON.stringify(localStorage)).toContain('Prices'));
    const mentioned = screen.getByRole('list', { name: 'Mentioned' });
    await expect.element(mentioned).not.toBeInTheDocument();
    // Leads back to the conversation that has no chat yet, where the file was asked for.
    useUIStore.setState({ activeChatSessionId: null });
    await expect.element(mentioned).toHaveTextContent('Prices');
  });

  // The send fails only after another chat was opened, whose field must stay empty.
  it('that could not be sent goes back to its own chat', async () => {
    const sent = Promise.withResolvers();
    const { screen, field } = await openChat({ ...answers, 'chat.sendMessage': () => sent.promise });
    await field.fill('About the invoices');
    await userEvent.keyboard('{Enter}');
    await choose('Van insurance');
    // From here on the text belongs in a draft again, but in that of the chat it was written in.
    sent.reject(new Error('Tavrin is closing.'));
    await vi.waitFor(() => expect(JSON.stringify(localStorage)).toContain('invoices'));
    await expect.element(field).toHaveValue('');
    await screen.getByRole('button', { name: /Late invoices(?!:)/ }).click();
    await expect.element(field).toHaveValue('About the invoices');
  });

  // Unlike the test of a new window, this one does not forget the texts in memory, and they are
  // all that can bring the secret back.
  it('of an incognito chat outlasts a look at another screen, and is stored nowhere', async () => {
    useUIStore.setState({ activeChatSessionId: 's3' });
    const { screen, field } = await openChat(answers);
    await field.fill('A secret');
    await screen.unmount();
    const again = await openChat(answers);
    await expect.element(again.field).toHaveValue('A secret');
    // Looks through both storages, since a copy in either would outlast the chat's privacy.
    expect(JSON.stringify([localStorage, sessionStorage])).not.toContain('secret');
  });

  it('gets what comes late also when the owner has been on another screen meanwhile', async () => {
    // Two answers are pending at once when the first view goes away, a file and a send, and both
    // arrive in the second.
    const [picked, sent] = [Promise.withResolvers(), Promise.withResolvers()];
    const first = await openChat({
      ...answers,
      'artifacts.pickAndUpload': () => picked.promise,
      'chat.sendMessage': () => sent.promise,
    });
    await first.field.fill('About the invoices');
    await userEvent.keyboard('{Enter}');
    await first.field.fill('Look at');
    await first.screen.getByRole('button', { name: 'Attach a file' }).click();
    await vi.waitFor(() => expect(first.inputs('artifacts.pickAndUpload')).toHaveLength(1));
    await first.screen.unmount();

    const { screen, field } = await openChat(answers);
    // The owner has typed on meanwhile, so the late arrivals have to be added to this text and
    // must not replace it.
    await field.fill('Look at the prices');
    const files = [{ id: 'prices', name: 'Prices' }];
    picked.resolve({ canceled: false, files, failures: [], pendingDocx: [] });
    await expect.element(screen.getByRole('list', { name: 'Mentioned' })).toHaveTextContent('Prices');
    sent.reject(new Error('Tavrin is closing.'));
    await expect.element(screen.getByText('Your message was not sent: Tavrin is closing.')).toBeVisible();
    // The message that failed comes first and the newer text after it, with a blank line between
    // them.
    await expect.element(field).toHaveValue('About the invoices\n\nLook at the prices');
  });

  // The waiting draft and the message from elsewhere both concern a conversation without a chat,
  // so they could easily be mixed up.
  it('of a new chat is neither sent nor lost when a message from elsewhere begins one', async () => {
    useUIStore.setState({ activeChatSessionId: null });
    const first = await openChat(answers);
    await first.field.fill('Half a thought');
    await first.screen.unmount();
    // This time a request comes along. It begins chat `s2`, whose field starts out empty.
    const { inputs, field } = await openChat(answers, 'Order vinyl');
    await vi.waitFor(() => expect(inputs('chat.sendMessage')).toMatchObject([{ content: 'Order vinyl' }]));
    await expect.element(field).toHaveValue('');
    // With no chat open, the earlier draft is shown again.
    useUIStore.setState({ activeChatSessionId: null });
    await expect.element(field).toHaveValue('Half a thought');
  });

  // Here no chat comes into being, so the message from elsewhere has to be kept with the draft
  // that was there.
  it('of a new chat outlasts a message from elsewhere that could not begin one', async () => {
    useUIStore.setState({ activeChatSessionId: null });
    const first = await openChat(answers);
    await first.field.fill('Half a thought');
    await first.screen.unmount();
    // A rejected promise is how a procedure fails here; the message of the error is what the owner
    // reads.
    const full = () => Promise.reject(new Error('The disk is full.'));
    const second = await openChat({ ...answers, 'chat.createSession': full }, 'Order vinyl');
    await expect.element(second.screen.getByText('The disk is full.')).toBeVisible();
    await second.screen.unmount();
    const { field } = await openChat(answers);
    // A third view shows that both texts were kept, the message from elsewhere before the older
    // draft.
    await expect.element(field).toHaveValue('Order vinyl\n\nHalf a thought');
  });
});

it('takes a file that is dropped anywhere on the conversation into the message', async () => {
  const { screen, field, inputs } = await openChat({
    'chat.getMessages': () => [message('m0', 'assistant', 'Which customers?')],
    'artifacts.createTextArtifact': () => ({ id: 'list', name: 'Open invoices' }),
  });
  // The drop is built by hand and sent to the text of a message. It has to bubble, because the
  // handlers sit on the `main` element around the whole conversation.
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['Harbour Cafe;1250'], 'Open invoices.csv'));
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
  const asked = screen.getByText('Which customers?');
  await expect.element(asked).toBeVisible();
  asked.element().dispatchEvent(drop);
  await expect.element(screen.getByRole('button', { name: 'Remove Open invoices' })).toBeVisible();
  await field.fill('These');
  await userEvent.keyboard('{Enter}');
  // The dropped file travels as a reference by the id that creating the artifact gave back, not as
  // part of the text.
  await expect
    .poll(() => inputs('chat.sendMessage'))
    .toMatchObject([{ content: 'These', contextRefs: [{ type: 'artifact', id: 'list' }] }]);
});

// Two late replies are tried in turn: a send that succeeds and an answer to a question that fails.
// Each time the owner has moved on to the second chat before it comes.
it('leaves the chat that is open by now alone when an earlier one answers late', async () => {
  const sent = Promise.withResolvers();
  const answered = Promise.withResolvers();
  const panel = { type: 'ui_panel', panelType: 'made_up', inputId: 'q1', props: {}, blocking: true };
  const { screen, main, field } = await openChat({
    'chat.listSessions': () => [session, { ...session, id: 's2', title: 'Van insurance' }],
    'chat.sendMessage': () => sent.promise,
    'chat.answerPanel': () => answered.promise,
  });
  const open = (title: RegExp) => screen.getByRole('button', { name: title }).click();
  await field.fill('Who owes us money?');
  await userEvent.keyboard('{Enter}');
  await open(/Van insurance(?!:)/);
  // Changes the answer from now on, so only replays that are asked for after the switch find a
  // running turn with a question.
  main.answer('chat.getStreamReplay', () => ({ ...running, pendingPanel: panel }));
  sent.resolve({ userMessageId: 'm1', queued: false });
  // The list is read a second time after the late send, which serves as the sign that the reply
  // has been dealt with. Only then does it mean something that no Stop button shows.
  await vi.waitFor(() =>
    expect(main.calls.filter(({ path }) => path === 'chat.listSessions')).toHaveLength(2),
  );
  await expect.element(screen.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();

  // Back in the first chat the question is there, and dismissing it leaves its answer pending.
  await open(/Late invoices(?!:)/);
  await screen.getByRole('button', { name: 'Dismiss' }).click();
  // The second chat must have no turn of its own, or its question could be taken for the one that
  // comes back.
  main.answer('chat.getStreamReplay', () => null);
  await open(/Van insurance(?!:)/);
  // The owner is told of the failure wherever they are, but the question must not turn up in this
  // chat.
  answered.reject(new Error('Not now'));
  await expect.element(screen.getByText('Not now')).toBeVisible();
  await expect.element(screen.getByRole('button', { name: 'Dismiss' })).not.toBeInTheDocument();
});

// Typed text and suggestion are joined with a blank line between them.
it('adds a suggestion to what the owner has typed, and takes what is typed after "New chat"', async () => {
  useUIStore.setState({ activeChatSessionId: null });
  const behavior = { kind: 'prefill_chat', text: 'What is late?' };
  const { screen, field } = await openChat({
    'suggestions.getHomepage': () => ({
      attention: [],
      actions: [{ id: 'late', icon: 'Clock', title: 'Late', subtitle: '', behavior }],
    }),
  });
  await field.fill('For Anna.');
  // Clicked twice in a row, the suggestion still goes in only once.
  await screen.getByRole('button', { name: 'Late', exact: true }).dblClick();
  await expect.element(field).toHaveValue('For Anna.\n\nWhat is late?');

  // No chat is open here to begin with, so the active id stays `null`. Only the count that
  // `handleNewTab` raises tells the composer that a new chat was asked for.
  await screen.getByRole('button', { name: 'New chat' }).click();
  await screen.getByRole('menuitem', { name: 'New chat' }).click();
  await expect.element(field).toHaveFocus();
});

it('takes what is typed into the one chat of a screen, whichever chat was open before', async () => {
  // The context can be read only below its provider, so the composer needs a component of its own.
  const Composer = () => <ChatInput chat={useChatSessionContext()} />;
  // The store still names `s1`, and the list does not hold `direct` at all. The pinned id has to
  // win, and must not be replaced for not being in the list.
  const { screen, main } = await renderInWindow(
    <ChatSessionProvider pinnedSessionId="direct" selectedAgent={odile}>
      <Composer />
    </ChatSessionProvider>,
    {
      answers: {
        'settings.getApiKeyStatus': () => ({ anthropic: true }),
        'auth.getStatus': () => ({ user: null }),
        'chat.listSessions': () => [session],
      },
    },
  );
  const field = screen.getByRole('combobox', { name: 'Message' });
  // Typed key by key, so a change of chat halfway would lose part of the text.
  await userEvent.type(field, 'Good morning');
  await expect.element(field).toHaveValue('Good morning');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() =>
    expect(main.calls.find(({ path }) => path === 'chat.sendMessage')?.input).toMatchObject({
      sessionId: 'direct',
      content: 'Good morning',
    }),
  );
});

// Beginning a chat takes a while, and the focus may have left the composer by the time it is
// there.
it('does not take the keys away from what the owner turns to while a chat begins', async () => {
  useUIStore.setState({ activeChatSessionId: null });
  const begun = Promise.withResolvers();
  const { screen, main, inputs, field } = await openChat({ 'chat.createSession': () => begun.promise });
  const next = { ...session, id: 's2' };
  // The list is read again after the chat was created. It has to contain `s2` by then, or the
  // newest listed chat could be shown in its place.
  main.answer('chat.listSessions', () => [next, session]);
  await field.fill('Shorten it');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(inputs('chat.createSession')).toHaveLength(1));
  const elsewhere = screen.getByRole('button', { name: 'Research' });
  // Moves the focus while the chat is still being created.
  elsewhere.element().focus();
  begun.resolve(next);
  // Reading the messages of `s2` shows that the view has turned to the new chat, so the focus is
  // checked after the switch and not before it.
  await vi.waitFor(() => expect(inputs('chat.getMessages')).toContainEqual({ sessionId: 's2' }));
  expect(document.activeElement).toBe(elsewhere.element());
});

// The window shrinks after the view was drawn, so the change of layout is covered too.
it('gives a small window to the open chat, and lays the list over it until one is chosen', async () => {
  const { screen } = await openChat({
    'chat.listSessions': () => [session, { ...session, id: 's2', title: 'Van insurance' }],
  });
  await page.viewport(900, 600);
  const list = screen.getByRole('complementary', { name: 'Chats' });
  // The side list is gone at this width. The button that is clicked next belongs to the drawer,
  // which shows the same list under the same name.
  await expect.element(list).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Chats' }).click();
  await list.getByText('Van insurance').click();
  await expect.element(list).not.toBeInTheDocument();
  await expect.element(screen.getByRole('heading', { name: 'Van insurance' })).toBeVisible();
});

describe('a message', () => {
  // With no chat open, sending first creates one and then sends to the id that came back.
  it('begins a chat of its own, and shows at once', async () => {
    useUIStore.setState({ activeChatSessionId: null });
    const begun = { ...session, id: 's2', title: 'New Chat' };
    const { screen, inputs, field } = await openChat({
      'chat.listSessions': () => [begun, session],
      'chat.getStreamReplay': () => running,
    });
    await field.fill('Who owes us money?');
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByRole('log')).toMatchTextContent(/Who owes us money\?/);
    await expect.element(screen.getByRole('button', { name: 'Stop' })).toBeVisible();
    await expect.element(field).toHaveValue('');
    // Compared as a whole, so a second creation or an additional field would fail. An ordinary
    // chat does not mention incognito.
    expect(inputs('chat.createSession')).toEqual([{ workspaceId: 'default', agentId: '__assistant__' }]);
    expect(inputs('chat.sendMessage')).toEqual([
      {
        sessionId: 's2',
        workspaceId: 'default',
        agentId: '__assistant__',
        content: 'Who owes us money?',
        modelOverride: null,
        researchMode: false,
        pageContext: { page: 'chat' },
      },
    ]);
  });

  it('is sent also while it is not known yet whether a model can be used', async () => {
    // A promise that never settles: the status of the keys stays unknown for the whole test.
    const { inputs, field } = await openChat({ 'settings.getApiKeyStatus': () => new Promise(() => {}) });
    await field.fill('Who owes us money?');
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() =>
      expect(inputs('chat.sendMessage')).toMatchObject([{ content: 'Who owes us money?' }]),
    );
  });

  // The page context has to be taken when Enter is pressed, not when the message finally leaves.
  it('is about what was open when it was sent, however long its chat takes to begin', async () => {
    useUIStore.setState({ activeChatSessionId: null });
    const begun = Promise.withResolvers();
    const { inputs, field } = await openChat({ 'chat.createSession': () => begun.promise });
    // Puts an artifact in the page context, as if the owner were looking at it.
    const show = (entityId: string) =>
      useUIStore.getState().setPageContext({ page: 'artifacts', entityType: 'artifact', entityId });
    show('quote');
    await field.fill('Shorten it');
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() => expect(inputs('chat.createSession')).toHaveLength(1));
    // The owner looks at something else while the chat is still being created, and the message
    // must not follow.
    show('contract');
    begun.resolve({ ...session, id: 's2' });
    await vi.waitFor(() =>
      expect(inputs('chat.sendMessage')).toMatchObject([{ pageContext: { entityId: 'quote' } }]),
    );
  });

  it('whose turn was over before the window listened shows the answer, and no work that goes on', async () => {
    // Grows when the message is sent, so reading the messages before and after gives different
    // answers. Each read gets a copy, because the same array is added to later.
    const told: ReturnType<typeof message>[] = [];
    const { screen, field } = await openChat({
      'chat.getMessages': () => [...told],
      'chat.sendMessage': () => {
        // Question and answer are stored before the send returns, so the turn has ended by the
        // time the view can ask about it, and the replay is `null`.
        told.push(message('m1', 'user', 'Who owes us money?'), message('m2', 'assistant', 'Nobody does.'));
        return { userMessageId: 'm1', queued: false };
      },
    });
    await field.fill('Who owes us money?');
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByRole('log')).toMatchTextContent(/Nobody does\./);
    await expect.element(screen.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();
  });

  // Both parts of the message have to come back: the text and the agent it mentions.
  it('comes back with what it refers to when it could not be sent', async () => {
    const { screen, inputs, field } = await openChat({
      'chat.sendMessage': () => {
        throw new Error('Tavrin is closing.');
      },
    });
    await field.fill('Ask @od');
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByRole('list', { name: 'Mentioned' })).toMatchTextContent(/Odile/);
    await userEvent.keyboard('her{Enter}');
    await expect.element(screen.getByRole('alert')).toMatchTextContent(/Tavrin is closing\./);
    expect(inputs('chat.sendMessage')).toMatchObject([{ contextRefs: [{ type: 'agent', id: 'odile' }] }]);
    await expect.element(field).toHaveValue('Ask her');
    await expect.element(screen.getByRole('list', { name: 'Mentioned' })).toMatchTextContent(/Odile/);
    // The message shows in the log as soon as it is sent, so after the failure it has to be taken
    // out again.
    expect(screen.getByRole('log').element().textContent).not.toContain('Ask her');
  });

  // `queued: true` says that the message was added to the turn under way.
  it('joins the running turn alone: what it refers to waits for the next one', async () => {
    const { screen, inputs, field } = await openChat({
      'chat.getMessages': () => [message('m0', 'user', 'Who is late?')],
      'chat.getStreamReplay': () => running,
      'chat.sendMessage': () => ({ userMessageId: 'm1', queued: true }),
    });
    await expect.element(screen.getByRole('log')).toMatchTextContent(/Four customers/);
    await field.fill('@odi');
    await userEvent.keyboard('{Enter}');
    await userEvent.keyboard('Only this year{Enter}');
    await expect.element(screen.getByText('Queued')).toBeVisible();
    await expect.element(field).toHaveValue('');
    await expect.element(screen.getByRole('list', { name: 'Mentioned' })).toMatchTextContent(/Odile/);
    // Exactly one message may have gone out, and without `contextRefs`; the mention is still in
    // the composer at this point.
    expect(inputs('chat.sendMessage')).toEqual([
      expect.not.objectContaining({ contextRefs: expect.anything() }),
    ]);
  });

  // A failing choice of agent must not hold the message up, and the owner is told who answers
  // instead.
  it('goes to the assistant when nobody can be chosen', async () => {
    const { screen, inputs, field } = await openChat({
      'chat.routeAgent': () => {
        throw new Error('offline');
      },
    });
    await screen.getByRole('button', { name: /^Who answers/ }).click();
    await screen.getByRole('menuitemradio', { name: 'Automatic' }).click();
    await field.fill('Hello');
    await userEvent.keyboard('{Enter}');
    await expect
      .element(screen.getByText('Auto-routing unavailable, using default assistant.'))
      .toBeVisible();
    await vi.waitFor(() => expect(inputs('chat.sendMessage')).toMatchObject([{ agentId: '__assistant__' }]));
    // The fallback counts for this message and is not written to the chat.
    expect(inputs('chat.updateSession')).toEqual([]);
  });

  // The message comes from another screen and would be sent by itself. Without a key it has to
  // stay in the field, and no empty chat may be left behind.
  it('waits in the composer until there is a model', async () => {
    const { screen, inputs, field } = await openChat(
      { 'settings.getApiKeyStatus': () => ({}) },
      'Do the books',
    );
    await expect.element(screen.getByText('Add an AI key to get started')).toBeVisible();
    await expect.element(field).toHaveValue('Do the books');
    expect(inputs('chat.createSession')).toEqual([]);
  });
});

// The question comes from the replay alone, as after a reload, and not from a live event.
it('answers a question that was open before a reload, and gives it back when that fails', async () => {
  const panel = { type: 'ui_panel', panelType: 'made_up', inputId: 'q1', props: { a: 1 }, blocking: true };
  const { screen, main, inputs } = await openChat({
    'chat.getStreamReplay': () => ({ ...running, pendingPanel: panel }),
    'chat.answerPanel': () => {
      throw new Error('Not now');
    },
  });
  const dismiss = screen.getByRole('button', { name: 'Dismiss' });
  await dismiss.click();
  await expect.element(screen.getByText('Not now')).toBeVisible();
  // From now on the answer is accepted, so the same button works on the second try.
  main.answer('chat.answerPanel', () => ({ success: true }));
  await dismiss.click();
  await expect.element(dismiss).not.toBeInTheDocument();
  // The last call is the one that succeeded. Dismissing is an answer as well, sent as JSON that
  // marks the question as cancelled.
  expect(inputs('chat.answerPanel').at(-1)).toEqual({
    inputId: 'q1',
    answer: '{"_cancelled":true}',
    sessionId: 's1',
  });
});

// The replay may be there long before the messages, and the question must not be drawn anew when
// they arrive.
it('draws an open question once, where it stays, and also when nothing else of its chat can be read', async () => {
  const panel = { type: 'ui_panel', panelType: 'made_up', inputId: 'q1', props: {}, blocking: true };
  // Holds the messages back, so that the running turn shows first.
  const read = Promise.withResolvers<unknown[]>();
  const { screen, main } = await openChat({
    'chat.listSessions': () => [session, { ...session, id: 's2', title: 'Van insurance' }],
    'chat.getMessages': () => read.promise,
    'chat.getStreamReplay': () => ({ ...running, pendingPanel: panel }),
  });
  // A set of elements, not a count: a card that is removed and drawn again is a new element and
  // makes the set larger.
  const drawn = new Set<Element>();
  const note = () =>
    document.querySelectorAll('[data-slot=chat-card-actions]').forEach((one) => drawn.add(one));
  const observer = new MutationObserver(note);
  observer.observe(document.body, { childList: true, subtree: true });
  await expect.element(screen.getByRole('button', { name: 'Stop' })).toBeVisible();
  // Also takes in what was already on the page before the observer began to watch.
  note();
  read.resolve([message('m0', 'user', 'Who is late?')]);
  const dismiss = screen.getByRole('button', { name: 'Dismiss' });
  await expect.element(dismiss).toBeVisible();
  await expect.element(screen.getByRole('log')).toMatchTextContent(/Who is late\?/);
  observer.disconnect();
  // One element through all of it: the card was neither doubled nor replaced.
  expect(drawn.size).toBe(1);

  // For the next chat the messages cannot be read at all, and its question still has to be there
  // to answer.
  main.answer('chat.getMessages', () => {
    throw new Error('Not now');
  });
  await screen.getByRole('button', { name: /Van insurance(?!:)/ }).click();
  await expect.element(screen.getByText('Who is late?')).not.toBeInTheDocument();
  await expect.element(dismiss).toBeVisible();
});

it('takes what is typed in the message box for the answer to an open question, and loses none', async () => {
  const props = { question: 'When do they open?' };
  // A question in words, for which text typed into the message box is a fitting answer.
  const panel = { type: 'ui_panel', panelType: 'ask_user', inputId: 'q1', props, blocking: true };
  const { screen, main, inputs, field } = await openChat({
    'chat.getStreamReplay': () => ({ ...running, pendingPanel: panel }),
    'chat.answerPanel': () => {
      throw new Error('Not now');
    },
  });
  await expect.element(screen.getByText('When do they open?')).toBeVisible();
  await field.fill('At nine');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('Not now')).toBeVisible();
  // The answer failed, so the text is back in the field and the owner need not type it again.
  await expect.element(field).toHaveValue('At nine');

  main.answer('chat.answerPanel', () => ({ success: true }));
  await field.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('When do they open?')).not.toBeInTheDocument();
  // The text is wrapped as JSON under `answer` and goes to the question by its `inputId`.
  expect(inputs('chat.answerPanel').at(-1)).toMatchObject({ inputId: 'q1', answer: '{"answer":"At nine"}' });
  // Neither attempt may have gone out as an ordinary message.
  expect(inputs('chat.sendMessage')).toEqual([]);
});

it('opens a form from the composer and sends what was filled in', async () => {
  const item = { key: 'item', type: 'text', label: 'Item', required: true } as const;
  // Registering returns the function that takes the template away again. Handing it to
  // `onTestFinished` keeps the command out of the other tests, also when this one fails.
  onTestFinished(
    registerFormTemplate({
      id: 'order',
      command: 'order',
      label: 'Order',
      description: 'Order something',
      form: {
        title: 'Order',
        layout: 'single',
        presentation: 'inline',
        derived: [],
        groups: [{ key: 'g', label: '', fields: [item] }],
        submitLabel: 'Order it',
      },
    }),
  );
  const { screen, inputs, field } = await openChat();
  // Part of the command is enough: Enter takes the one that matches and empties the field.
  await field.fill('/ord');
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveValue('');
  await screen.getByRole('textbox', { name: /^Item/ }).fill('Red vinyl');
  await screen.getByRole('button', { name: 'Order it' }).click();
  // The form goes out as an ordinary message, with one line for each field, made of label and
  // value.
  await vi.waitFor(() =>
    expect(inputs('chat.sendMessage')).toMatchObject([
      { sessionId: 's1', content: 'I filled out the Order:\n- Item: Red vinyl' },
    ]),
  );
});

it('leaves a form under the hands of the owner when the reply above it ends', async () => {
  // Keeps the turn going until the test ends it with an event.
  const ended = Promise.withResolvers<unknown>();
  const { screen, main, field } = await openChat({
    'chat.getMessages': () => [message('m1', 'user', 'Who is late?')],
    'chat.getStreamReplay': () => running,
    'chat.onEvent': () => ended.promise,
  });
  await expect.element(screen.getByRole('button', { name: 'Stop' })).toBeVisible();
  await field.fill('/todo');
  await userEvent.keyboard('{Enter}');
  const notes = screen.getByRole('textbox', { name: /^Details/ });
  await notes.fill('Red');
  // Has to be set before the turn ends, because its end makes the view read the messages again.
  main.answer('chat.getMessages', () => [
    message('m1', 'user', 'Who is late?'),
    message('m2', 'assistant', 'Four.'),
  ]);
  // The event follows on the replay, which stood at sequence 3.
  ended.resolve({ sequence: 4, event: { type: 'complete', result: '' } });
  await expect.element(screen.getByText('Four.')).toBeVisible();
  // Typed without clicking into the field again. It arrives only if the reply that came in above
  // left the form in place and the focus in it.
  await userEvent.keyboard(' vinyl');
  await expect.element(notes).toHaveValue('Red vinyl');
});

// The form must stay open with its values, so that the owner can simply try again.
it('gives a form back that could not be carried out', async () => {
  const { screen, field } = await openChat({
    'todos.create': () => Promise.reject(new Error('The disk is full.')),
  });
  await field.fill('/todo');
  await userEvent.keyboard('{Enter}');
  const title = screen.getByRole('textbox', { name: /^What has to be done/ });
  await title.fill('Order vinyl');
  await screen.getByRole('button', { name: 'Add to-do' }).click();
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  await expect.element(title).toHaveValue('Order vinyl');
});

// A long conversation is not read as a whole after each turn: the view asks from the last answer
// it knows.
it('reads only what follows the last answer when a turn ends', async () => {
  const asked = message('m1', 'user', 'Who is late?');
  const answer = message('m2', 'assistant', 'Four customers.');
  const later = [message('m3', 'user', 'Since when?'), message('m4', 'assistant', 'Since May.')];
  const ended = Promise.withResolvers<unknown>();
  // The answer depends on `from`, and the message it names is part of the result, so the view has
  // to join the two without showing `m2` twice.
  const { screen, inputs } = await openChat({
    'chat.getMessages': (input) =>
      (input as { from?: string }).from === 'm2' ? [answer, ...later] : [asked, answer],
    'chat.onEvent': () => ended.promise,
  });
  await expect.element(screen.getByRole('log')).toMatchTextContent(/Four customers/);
  // Sets the reads of the opening apart from those that the end of the turn causes.
  const before = inputs('chat.getMessages').length;
  ended.resolve({ sequence: 1, event: { type: 'complete', result: '' } });
  await expect
    .element(screen.getByRole('log'))
    .toMatchTextContent(/Who is late\?.*Four customers\..*Since when\?.*Since May\./s);
  // Exactly one more read, and only for the tail.
  expect(inputs('chat.getMessages').slice(before)).toEqual([{ sessionId: 's1', from: 'm2' }]);
});

// Each reply has used another tool, so the panel's text tells whose trace it shows.
it('reads what an older reply did once its details are asked for', async () => {
  // A call and its result belong together by their shared id.
  const call = (tool: string) => [
    { type: 'tool_call', tool, input: { query: 'vans' }, id: tool },
    { type: 'tool_result', tool, input: {}, id: tool, output: {}, outcome: 'success' },
  ];
  const { screen } = await openChat({
    'chat.getMessages': () => [
      message('m1', 'assistant', 'Old', { traceOmitted: true }),
      message('m2', 'assistant', 'New', { executionTrace: call('web_search') }),
    ],
    'chat.getMessageTrace': () => call('list_invoices'),
  });
  // The first button belongs to the older reply, whose trace was left out of the messages.
  await screen.getByRole('button', { name: 'Show details' }).first().click();
  const reasoning = screen.getByRole('complementary', { name: 'Reasoning' });
  // The newer reply has only searched the web, so this word can come only from the trace that was
  // read on request.
  await expect.element(reasoning).toMatchTextContent(/invoices/i);
});

// Opens at the end of 5000 messages; the bound on drawn rows leaves room for those just out of
// view.
it('draws only the rows in view, the last ones first', async () => {
  const { screen } = await openChat({
    'chat.getMessages': () =>
      Array.from({ length: 5000 }, (_, index) =>
        message(`m${index}`, index % 2 ? 'assistant' : 'user', `Message ${index}`),
      ),
  });
  const log = screen.getByRole('log');
  await expect.element(log).toMatchTextContent(/Message 4999/);
  expect(log.element().querySelectorAll('[data-index]').length).toBeLessThan(40);
});

// The reply has as many features as possible at once: a thought, a failed tool, a cost and an
// unfinished ending, so that their markup is checked too.
it('can be read and used by everyone', async () => {
  const call = { tool: 'web_search', input: { query: 'vans' }, id: 'a' };
  const executionTrace = [
    { type: 'reasoning', content: 'Look it up', blockIndex: 0 },
    { type: 'reasoning_complete', blockIndex: 0 },
    { type: 'tool_call', ...call },
    { type: 'tool_result', ...call, output: { error: 'timeout' }, outcome: 'error' },
    { type: 'text_segment', content: 'Nothing found.' },
    { type: 'cost_update', costUsd: 0.004 },
  ];
  const { screen } = await openChat({
    'chat.getMessages': () => [
      message('m1', 'user', 'Find vans'),
      message('m2', 'assistant', 'Nothing found.\n\n_This answer could not be finished: No credit_', {
        executionTrace,
        ending: { kind: 'failed', note: 'This answer could not be finished: No credit' },
        unsaved: true,
      }),
    ],
  });
  // Waits until the trace is drawn before anything is checked. The cost of 0.004 dollars is shown
  // as 0.04 credits.
  await expect.element(screen.getByRole('log')).toMatchTextContent(/0\.04 credits/);
  for (const theme of ['light', 'dark']) {
    document.documentElement.classList.toggle('dark', theme === 'dark');
    // The theme is part of the compared value, so a failure says in which of the two it occurred.
    expect([theme, accessibilityFindings(screen.container)]).toEqual([theme, []]);
  }
  // The class sits on the document, which outlives the view, so it has to be taken off for the
  // tests that follow.
  document.documentElement.classList.remove('dark');
});

it('tells how wide its panels are, also after the window was small', async () => {
  const { screen } = await openChat();
  // Wide, narrow and wide again: the dividers are removed and drawn a second time, and the new
  // ones have to know their values too.
  for (const width of [1200, 700, 1200]) {
    await page.viewport(width, 800);
    const dividers = screen.getByRole('separator', { name: /^Width of/ });
    // One divider belongs to the list and one to the reasoning. The number is polled, since the
    // layout follows the window with a delay.
    await expect.poll(() => dividers.elements().length).toBe(width > 1100 ? 2 : 0);
    for (const divider of dividers.elements()) await expect.element(divider).toHaveAttribute('aria-valuenow');
  }
});
