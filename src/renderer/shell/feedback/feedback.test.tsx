/*
 * Tests the feedback form and the diagnostics text in a rendered window whose main-process answers
 * are set by each test. The form cases follow a message through a failed and a repeated
 * submission, a window that cannot send, and the copying of diagnostics. The last case calls the
 * text builder directly with a fixed time. The same invented status serves the copying case and
 * the text case.
 */
import { toast } from 'sonner';
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { FeedbackDialog } from './FeedbackDialog.tsx';
import { diagnosticsText } from './useCopyDiagnostics.ts';

const key = (state: 'configured' | 'missing') => ({ state });
/**
 * The cast switches off type checking here, so a field added to the real status is not reported as
 * lacking in this object.
 */
const status = {
  providers: { anthropic: key('configured'), google: key('missing'), openai: key('missing') },
  activeRuns: 1,
  scheduledHooks: 2,
  connectedMcp: 3,
  dbSizeBytes: 5_452_595,
  recentErrors24h: 4,
} as unknown as Parameters<typeof diagnosticsText>[0];

// Both the clipboard spy and the toasts live outside the rendered form, so they would otherwise
// reach into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  toast.dismiss();
});

test('what could not be sent stays, and is gone once it was', async () => {
  const onClose = vi.fn<() => void>();
  const { screen, main } = await renderInWindow(<FeedbackDialog onClose={onClose} />, {
    answers: {
      'feedback.canSend': () => true,
      'feedback.submit': () => {
        throw new Error('Feedback submission failed (503)');
      },
    },
  });
  const send = screen.getByRole('button', { name: 'Send feedback' });
  await expect.element(send).toBeDisabled();
  // Nothing is clicked before typing, so this also requires that the dialog has put the focus in
  // the message field by itself.
  await userEvent.keyboard('The report came late.');
  expect(accessibilityFindings(screen.getByRole('dialog').element())).toEqual([]);
  await send.click();
  await expect.element(screen.getByText('Feedback submission failed (503)')).toBeVisible();
  const message = screen.getByRole('textbox', { name: 'Message' });
  await expect.element(message).toHaveValue('The report came late.');
  // Replacing the answer lets the second click succeed with the text kept from the first, without
  // typing it again.
  main.answer('feedback.submit', () => ({ success: true }));
  await send.click();
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  // The mocked `onClose` does not unmount the dialog, which is why the emptied field can still be
  // looked at.
  await expect.element(message).toHaveValue('');
  // The form was sent twice, and the last call is the one that succeeded. No category was chosen,
  // so 'problem' has to be what the form starts with.
  expect(main.calls.findLast(({ path }) => path === 'feedback.submit')?.input).toEqual({
    category: 'problem',
    message: 'The report came late.',
  });
});

test('with nowhere to send it, the owner is told before writing anything', async () => {
  const { screen } = await renderInWindow(<FeedbackDialog onClose={() => {}} />, {
    answers: { 'feedback.canSend': () => false },
  });
  await expect.element(screen.getByText(/has nowhere to send feedback/)).toBeVisible();
  expect(screen.getByRole('textbox').elements()).toEqual([]);
});

test('diagnostics are copied, and the toast about it leaves the form open', async () => {
  // The resolved value covers one call; the rejection for the second copy is queued further down,
  // after the first has been checked.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValueOnce();
  const onClose = vi.fn<() => void>();
  const { screen } = await renderInWindow(<FeedbackDialog onClose={onClose} />, {
    answers: { 'feedback.canSend': () => true, 'diagnostics.getStatus': () => status },
  });
  const copy = screen.getByRole('button', { name: 'Copy diagnostics' });
  await copy.click();
  // The toast lies outside the form, and a click on it must not count as a click that dismisses
  // the dialog.
  await screen.getByText('Diagnostics copied — paste them into this message.').click();
  expect(write.mock.calls[0]?.[0]).toContain('Connected MCP: 3');
  expect(onClose).not.toHaveBeenCalled();
  write.mockRejectedValueOnce(new Error('Not now'));
  await copy.click();
  await expect.element(screen.getByText('Could not copy diagnostics')).toBeVisible();
  await expect.element(screen.getByText('Not now')).toBeVisible();
});

// The size checks the rounding: 5,452,595 / 1,048,576 is just under 5.2 and is written as 5.2 with
// one decimal.
test('diagnostics name every part of the installation', () => {
  expect(diagnosticsText(status, new Date('2026-01-05T09:00:00Z'))).toBe(
    [
      'Tavrin diagnostics — 2026-01-05T09:00:00.000Z',
      'Providers: anthropic=configured, google=missing, openai=missing',
      'Active runs: 1',
      'Scheduled hooks: 2',
      'Connected MCP: 3',
      'Database size: 5.2 MB',
      'Errors in last 24h: 4',
    ].join('\n'),
  );
});
