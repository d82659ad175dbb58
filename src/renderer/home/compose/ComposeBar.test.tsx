/*
 * Runs the compose bar in a browser window whose procedures give canned answers, and checks where
 * its text goes: into a chat request, to the page for a new workflow, or to a workflow's run. Each
 * test starts through one helper that forgets the last request and renders the bar beside an
 * element showing the current address. The request and the unsent text both outlive an unmount, so
 * tests can close and reopen the window, but must also leave the field empty for the next one.
 */
import { useLocation } from 'react-router';
import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { forgetChatRequest, useChatRequest } from '#renderer/shell/askChat.ts';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { modelAccessKnown } from '#renderer/testing/modelAccessKnown.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DECISION_COMMANDS } from '#shared/rooms/index.ts';
import { ComposeBar } from './ComposeBar.tsx';

/**
 * Its programId goes into the default room list, since a prepared command is offered only when its
 * room is in the workspace.
 */
const [command] = DECISION_COMMANDS;

/**
 * An output element has the role status, which is how the tests find the address.
 */
const Address = () => {
  const { pathname, search } = useLocation();
  return <output>{pathname + search}</output>;
};

/**
 * With hasKey false the bar has no model to hand work to. A test may pass rooms of its own, even a
 * promise, to decide when the prepared commands turn up.
 */
async function open(hasKey = true, rooms: () => unknown = () => [{ id: command?.programId }]) {
  forgetChatRequest();
  const { screen, main, queryClient } = await renderInWindow(
    <main>
      <ComposeBar />
      <Address />
    </main>,
    {
      answers: {
        'settings.getApiKeyStatus': () => ({ anthropic: hasKey }),
        'auth.getStatus': () => ({ user: null, methods: {} }),
        'runs.list': () => [],
        'programs.list': rooms,
        'suggestions.getHomepage': () => ({
          actions: [
            {
              id: 'draft',
              title: 'Draft a document',
              subtitle: '',
              behavior: { kind: 'prefill_chat', text: 'Draft a new document about ' },
            },
          ],
        }),
        'playbooks.list': () => [{ id: 'a b', name: 'Weekly numbers', description: null }],
      },
    },
  );
  // Waits until the key status is known, so that an Enter in a test does not meet a state still
  // loading.
  await modelAccessKnown(queryClient);
  const field = screen.getByRole('textbox', { name: 'What should get done?' });
  // The line that names a schedule has the role status too. The address is drawn after the bar, so
  // the last one is the address in either case.
  return { screen, main, field, address: screen.getByRole('status').last() };
}

it('lets who comes back to a text by keyboard go on behind it', async () => {
  const { screen, field } = await open();
  await field.fill('Call the');
  await screen.unmount();
  const { field: kept } = await open();
  await expect.element(kept).toHaveValue('Call the');
  // Focus is set directly because a click would place the caret itself. The typed words must land
  // at the end, not before the kept text.
  (kept.element() as HTMLElement).focus();
  await userEvent.keyboard(' printer');
  await expect.element(kept).toHaveValue('Call the printer');
  // The text would otherwise still be there when the next test opens the bar.
  await kept.fill('');
});

it('keeps a task while no model can be used, and hands it to an agent once there is a key', async () => {
  const { screen, field } = await open(false);
  await field.fill('Call the\nprinter');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('Add an AI key to get started')).toBeVisible();
  // Asking for a key must not queue the task already, or cancelling would still send it.
  expect(useChatRequest.getState().request).toBeUndefined();
  await screen.getByRole('button', { name: 'Cancel' }).click();
  await screen.unmount();

  const { screen: again, main, field: kept, address } = await open(false);
  await expect.element(kept).toHaveValue('Call the\nprinter');
  await kept.click();
  await userEvent.keyboard('{Enter}');
  // From here on the key is accepted. The task goes out after the Enter in the key field, without
  // a second one in the compose bar.
  main.answer('settings.tryApiKey', () => ({ ok: true, latencyMs: 1 }));
  await again.getByLabelText('Key').fill('a key');
  await userEvent.keyboard('{Enter}');
  await expect.element(address).toMatchTextContent('/?view=chat');
  expect(useChatRequest.getState().request?.message).toBe('Call the\nprinter');
  await expect.element(kept).toHaveValue('');
});

it('hands a task to an agent as it was written', async () => {
  const { field, address } = await open();
  await field.fill('  Call the printer and/or');
  // Shift+Enter adds a line and the plain Enter sends. The spaces in front are trimmed, while the
  // slash and the line break inside stay.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}now{Enter}');
  await expect.element(address).toMatchTextContent('/?view=chat');
  expect(useChatRequest.getState().request?.message).toBe('Call the printer and/or\nnow');
  await expect.element(field).toHaveValue('');

  // A window that ends before the chat has it takes nothing along.
  const isStored = () => Object.values(localStorage).some((text) => text.includes('Call the printer and/or'));
  // A waiting request is kept in localStorage as well, so forgetting it has to remove that copy
  // too.
  expect(isStored()).toBe(true);
  forgetChatRequest();
  expect(isStored()).toBe(false);
});

// Only the bar is rendered here, so no chat takes the first request and the second text is added
// to it after a blank line.
it('what is sent before the chat is drawn joins the message that waits for it', async () => {
  const { field } = await open();
  await field.fill('Call the printer');
  await userEvent.keyboard('{Enter}');
  await field.fill('And the courier');
  await userEvent.keyboard('{Enter}');
  expect(useChatRequest.getState().request?.message).toBe('Call the printer\n\nAnd the courier');
});

it('what joins prepared work does not take away the question that the agent must ask', async () => {
  const { field } = await open();
  // Needs at least two commands with a review. With fewer, the assertions below would fail on
  // undefined.
  const [first, second] = DECISION_COMMANDS.filter(({ requiredReview }) => requiredReview);
  const question = () => useChatRequest.getState().request?.options?.requiredReview?.question;
  // The plain second message brings no review of its own, and the first question must survive it.
  for (const message of [first!.message, 'And the courier']) {
    await field.fill(message);
    await userEvent.keyboard('{Enter}');
    expect(question()).toBe(first!.requiredReview!.question);
  }
  await field.fill(second!.message);
  await userEvent.keyboard('{Enter}');
  // Two reviews are not a choice between them: both questions are asked, one on each line.
  expect(question()).toBe(`${first!.requiredReview!.question}\n${second!.requiredReview!.question}`);
});

it('sets up what is to be done again, with the schedule that its words name', async () => {
  const { screen, field, address } = await open();
  await screen.getByText('Build').click();
  // Only a space: it is trimmed to nothing, so Enter must not leave Home. The anchored pattern
  // allows nothing after the slash.
  await field.fill(' ');
  await userEvent.keyboard('{Enter}');
  await expect.element(address).toMatchTextContent(/^\/$/);

  await field.fill('Send a digest & a chart every weekday at 8am');
  await expect.element(screen.getByText(/weekdays at 8:00 AM/)).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
  await userEvent.keyboard('{Enter}');
  await expect.element(address).toMatchTextContent(/^\/playbooks\/new/);
  // The ampersand in the goal shows that the words are encoded; unencoded, the goal would end at
  // "digest". "Every weekday at 8am" becomes minute 0, hour 8, days 1-5.
  expect(Object.fromEntries(new URLSearchParams(address.element().textContent.split('?')[1]))).toEqual({
    goal: 'Send a digest & a chart every weekday at 8am',
    start: '1',
    prefillCron: '0 8 * * 1-5',
    prefillDestination: 'feed',
    prefillApprovalPolicy: 'unattended',
  });
});

it('offers prepared work, quick actions and workflows after a slash', async () => {
  const { screen, field, address } = await open();
  const options = screen.getByRole('option');
  await field.fill('/');
  // A third option means that the later lists have arrived too. The arrow key then moves from the
  // prepared command to the quick action.
  await expect.element(options.nth(2)).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(field).toHaveValue('Draft a new document about ');

  // Two steps: the first Enter only puts the prepared message into the field, the second sends it
  // together with its review.
  await field.fill(command!.slashCommand);
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveValue(command!.message);
  await userEvent.keyboard('{Enter}');
  expect(useChatRequest.getState().request).toEqual({
    message: command!.message,
    options: { requiredReview: command!.requiredReview },
  });

  // "week" is found in "weekly-numbers". The id "a b" has a space to show that it is encoded in
  // the path, and as this pick gives no text, the field ends up empty.
  await field.fill('/week');
  await userEvent.keyboard('{Enter}');
  await expect.element(address).toMatchTextContent('/playbooks/a%20b?run=true');
  await expect.element(field).toHaveValue('');

  // What fits nothing is sent as it stands.
  forgetChatRequest();
  // The prepared message sent above would still be waiting, and this text would join it, had the
  // request not been forgotten first.
  await field.fill('Tidy /tmp');
  await userEvent.keyboard('{Enter}');
  expect(useChatRequest.getState().request?.message).toBe('Tidy /tmp');
});

it('picks the item that was marked, whatever comes before it in the list meanwhile', async () => {
  const rooms = Promise.withResolvers<unknown>();
  const { screen, field } = await open(true, () => rooms.promise);
  await field.fill('/');
  await expect.element(screen.getByRole('option').first()).toMatchTextContent(/^Draft a document/);
  // The room's command now moves in ahead of the marked quick action. Enter must still pick the
  // quick action, so the mark cannot simply be a place in the list.
  rooms.resolve([{ id: command?.programId }]);
  await expect.element(screen.getByRole('option').first()).toMatchTextContent(command!.menuLabel);
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveValue('Draft a new document about ');
});
