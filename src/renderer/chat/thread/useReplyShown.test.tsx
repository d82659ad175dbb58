import { expect, it } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import type { SessionMessage } from '../session/sessionMessages.ts';
import { useReplyShown } from './useReplyShown.ts';

const message = (id: string, role: SessionMessage['role']) => ({
  id,
  key: id,
  role,
  content: id,
  timestamp: '',
});
const asked = [message('first reply', 'assistant'), message('question', 'user')];
const answered = [...asked, message('reply', 'assistant')];
const coming = { isActive: true, hasText: true, messagesLoading: false, messages: asked };
const over = { ...coming, isActive: false };
const saved = { ...over, messages: answered };
const useShown = (reply = coming) => useReplyShown(reply);

it('draws a reply until it is saved, and not again in a thread that is drawn anew after that', async () => {
  const { result, rerender } = await renderHook(useShown, { initialProps: coming });
  expect(result.current).toBe(true);
  await rerender(over);
  expect(result.current).toBe(true);
  await rerender(saved);
  expect(result.current).toBe(false);

  const anew = await renderHook(useShown, { initialProps: saved });
  expect(anew.result.current).toBe(false);
});
