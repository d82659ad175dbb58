/*
 * Drives OperationsView in a rendered window whose procedure calls are answered by the functions
 * given as answers. Most cases start from desk, which puts one to-do into a chosen status; the
 * others bring their own answers. What the view does is read from the screen, from the chat
 * request and UI stores, or from the inputs that a faked mutation received. Cases that concern
 * unsent work unmount the window and render a second one, since the text has to outlive the
 * components.
 */
import { toast } from 'sonner';
import { afterEach, expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { forgetChatRequest, useChatRequest } from '#renderer/shell/askChat.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { modelAccessKnown } from '#renderer/testing/modelAccessKnown.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { deriveTitle } from './AddTaskModal.tsx';
import { OperationsView } from './OperationsView.tsx';

// Toasts and the chat request live outside the rendered tree, so unmounting does not remove them.
// One left over could satisfy or break the checks of the next case.
afterEach(() => {
  toast.dismiss();
  forgetChatRequest();
});

// In order: a blank prompt gets a fallback title; runs of blanks and line breaks become one space,
// and six words stay whole; a seventh word is replaced by an ellipsis; and of 65 characters just
// the first word of 59 is left, cut between words and without an ellipsis.
it.each([
  [' \n', 'Quick task'],
  ['a b  c\nd e f', 'a b c d e f'],
  ['a b c d e f g', 'a b c d e f…'],
  [`${'x'.repeat(59)} yy zz`, 'x'.repeat(59)],
])('%j is titled %j', (prompt, title) => {
  expect(deriveTitle(prompt)).toBe(title);
});

/**
 * The blanks around the description are deliberate data: the chat message must come without them,
 * while an edit that leaves the description alone must not count them as a change. The context
 * holds the two ids from which the link to the card is built.
 */
const todo = {
  id: 't',
  title: 'Pay rent',
  description: ' To Mr Lund ',
  dueDate: '2030-01-05',
  createdAt: '',
  suggestionContext: '{"programId":"accounts","workItemId":"rent"}',
};

function desk(status: string, hasKey = true, sessionId: string | null = null) {
  return renderInWindow(<OperationsView />, {
    address: '/operations?scope=todos&selected=t',
    answers: {
      'todos.queueItems': (input) =>
        status === 'pending' && (input as { tab: string }).tab === 'inbox'
          ? [{ todo: { ...todo, status } }]
          : [],
      'todos.chatOf': () => ({ sessionId }),
      'todos.list': () => [{ ...todo, status }],
      'todos.create': () => Promise.reject(new Error('The disk is full.')),
      'settings.getApiKeyStatus': () => ({ anthropic: hasKey }),
      'auth.getStatus': () => ({ user: null }),
    },
  });
}

it('hands a to-do to the chat', async () => {
  const { screen } = await desk('pending');
  await screen.getByRole('button', { name: /Run in chat/ }).click();
  await expect
    .poll(() => useChatRequest.getState().request?.message)
    .toBe(
      `Help me complete this to-do: "Pay rent". Context: To Mr Lund It's due 2030-01-05. Do the work now using my connected tools where they help, then tell me what you did.`,
    );
});

// The session id makes chatOf report an earlier chat. It must become the active one, and no new
// request may be made, or the work would be done twice.
it('opens the chat of a to-do that an agent has worked on, and begins nothing anew', async () => {
  const { screen } = await desk('pending', true, 'earlier');
  await screen.getByRole('button', { name: /Run in chat/ }).click();
  await expect.element(screen.getByText(/worked on this already/)).toBeVisible();
  expect(useUIStore.getState().activeChatSessionId).toBe('earlier');
  expect(useChatRequest.getState().request).toBeUndefined();
});

// With hasKey false there is neither a key nor a signed-in user. The click must then lead to the
// offer to add a key and leave no request behind.
it('asks for a key instead where no model can be reached', async () => {
  const { screen, queryClient } = await desk('pending', false);
  const run = screen.getByRole('button', { name: /Run in chat/ });
  await expect.element(run).toBeVisible();
  await modelAccessKnown(queryClient);
  await run.click();
  await expect.element(screen.getByText('Add an AI key to get started')).toBeVisible();
  expect(useChatRequest.getState().request).toBeUndefined();
});

// The status done keeps the to-do out of both queues, so its details appear only if the selected
// id is looked up in the full list.
it('shows the closed to-do that a link leads to, and keeps a capture that was not stored', async () => {
  const { screen } = await desk('done');
  await expect.element(screen.getByText('To Mr Lund')).toBeVisible();
  const card = screen.getByRole('link', { name: 'Open its card' });
  await expect.element(card).toHaveAttribute('href', '/programs/accounts?result=rent');
  await screen.getByLabelText('Add a to-do').fill('Call Ann');
  await screen.getByRole('button', { name: 'Add to-do' }).click();
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  // The failed title was put back into the field. Rendering anew shows that it is kept beyond the
  // life of the component.
  await screen.unmount();
  const { screen: again } = await desk('done');
  await expect.element(again.getByLabelText('Add a to-do')).toHaveValue('Call Ann');
});

it('takes the next to-do while the last one is still being stored', async () => {
  const { screen, main } = await desk('done');
  const titles: unknown[] = [];
  // This promise never settles, so the first creation stays pending while the second is typed.
  main.answer('todos.create', (input) => {
    titles.push((input as { title: string }).title);
    return new Promise(() => {});
  });
  await screen.getByLabelText('Add a to-do').fill('Call Ann');
  // The field must be emptied at once on Enter and keep the focus; otherwise the second title
  // would be appended to the first or go nowhere.
  await userEvent.keyboard('{Enter}Pay rent{Enter}');
  await expect.poll(() => titles).toEqual(['Call Ann', 'Pay rent']);
});

it('changes what a to-do says and when it is due, and keeps a change that was not stored', async () => {
  const saved: unknown[] = [];
  // Lets the first save fail and the second succeed with the same answers. Both windows read this
  // one variable.
  let isFull = true;
  const open = () =>
    renderInWindow(<OperationsView />, {
      address: '/operations?scope=todos&selected=t',
      answers: {
        'todos.queueItems': () => [{ todo: { ...todo, status: 'pending' } }],
        'todos.list': () => [],
        'todos.update': (input) => {
          if (isFull) throw new Error('The disk is full.');
          saved.push(input);
          return { success: true };
        },
      },
    });
  const { screen } = await open();
  await screen.getByRole('button', { name: 'Edit' }).click();
  await screen.getByLabelText('What is to be done').fill('Pay the rent');
  await screen.getByLabelText(/^Due/).fill('2030-02-05');
  await screen.getByRole('button', { name: 'Save' }).click();
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  await screen.unmount();

  // Nothing is filled in this time: Save is enabled only because the edits of the first window are
  // still there.
  isFull = false;
  const { screen: again } = await open();
  await again.getByRole('button', { name: 'Edit' }).click();
  await again.getByRole('button', { name: 'Save' }).click();
  // The description is missing because it was not touched, which shows that a save sends changed
  // fields alone. The failed attempt threw before it was recorded.
  await expect.poll(() => saved).toEqual([{ id: 't', title: 'Pay the rent', dueDate: '2030-02-05' }]);
  await expect.element(again.getByLabelText('What is to be done')).not.toBeInTheDocument();
});

// The feed holds two cards, one from a chat and one from a workflow run, while the lists of runs
// and to-dos are empty. The chat's card has to be listed, and the count must be 1, not 2.
it('lists what waits outside the runs too, and counts it once', async () => {
  const card = (type: string) => ({
    id: type,
    type: 'decision_input',
    headline: `Asked in a ${type}`,
    body: '',
    metadata: { source: { type } },
  });
  const { screen } = await renderInWindow(<OperationsView />, {
    answers: {
      'runs.listPending': () => [],
      'runs.list': () => [],
      'todos.queueItems': () => [],
      'todos.list': () => [],
      'feed.get': () => ({ cards: [card('chat'), card('workflow_run')] }),
    },
  });
  await expect.element(screen.getByText('Asked in a chat')).toBeVisible();
  // Anchored at both ends, so that a count such as 12 would not pass for 1.
  await expect.element(screen.getByRole('tab', { name: /^Active ?1$/ })).toBeVisible();
  await screen.getByRole('tab', { name: 'Briefings' }).click();
  await screen.getByRole('button', { name: '1 item needs your attention' }).click();
  await screen.getByLabelText('Search this list').fill('rent');
  await expect.element(screen.getByText('No items match the current filters.')).toBeVisible();
});
