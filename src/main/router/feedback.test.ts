/*
 * Checks the feedback procedures against a local web service that records requests. The address
 * comes from an environment variable, so each test stubs it before calling.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { startWebService } from '#tests/support/webService.ts';
import { feedbackRouter } from './feedback.ts';

const feedback = feedbackRouter.createCaller({});
// Without this the stubbed address would carry over into the next test.
afterEach(() => vi.unstubAllEnvs());

it('sends what the owner wrote, and who they are only when they say so', async () => {
  // Kept in a variable because the service returns this same object each time: setting its status
  // to 500 later changes the next reply.
  const answer = { status: 200 };
  const { url, requests } = await startWebService(() => answer);
  vi.stubEnv('TAVRIN_FEEDBACK_URL', url);
  expect(await feedback.canSend()).toBe(true);
  expect(await feedback.submit({ message: 'Good' })).toEqual({ success: true });
  await feedback.submit({ message: 'Better', category: 'idea', email: 'ada@signworks.example' });
  const bodies = requests.map(({ body }) => body as Record<string, unknown>);
  expect(bodies[0]).toMatchObject({ category: 'other', _subject: '[Tavrin other] from anonymous user' });
  expect(bodies[0]).not.toHaveProperty('email');
  expect(bodies[1]).toMatchObject({
    message: 'Better',
    email: 'ada@signworks.example',
    _subject: '[Tavrin idea] from ada@signworks.example',
  });

  // One character too few and one too many for the allowed range of 1 to 5000.
  for (const message of ['', 'x'.repeat(5001)]) {
    await expect(feedback.submit({ message })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  }
  // Still the two from before, so the invalid messages were refused before anything was sent.
  expect(requests).toHaveLength(2);
  answer.status = 500;
  await expect(feedback.submit({ message: 'Bad' })).rejects.toThrow('Feedback submission failed (500)');
});

it('says so when there is nowhere to send it', async () => {
  // Removes the variable for this test, even if the surrounding environment sets it.
  vi.stubEnv('TAVRIN_FEEDBACK_URL', undefined);
  expect(await feedback.canSend()).toBe(false);
  await expect(feedback.submit({ message: 'Good' })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: expect.stringContaining('nowhere to send feedback'),
  });
});
