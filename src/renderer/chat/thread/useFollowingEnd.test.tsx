import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { useScrollFollowing } from '../session/useScrollFollowing.ts';
import { useFollowingEnd } from './useFollowingEnd.ts';

function Conversation({ height }: { height: number }) {
  const { scrollRef, ...following } = useScrollFollowing();
  const { setContent } = useFollowingEnd(following, '');
  return (
    <div ref={scrollRef} role="log" style={{ height: 100, overflowY: 'auto' }}>
      <div ref={setContent} style={{ height }} />
    </div>
  );
}

it('follows a reply that grows, and pulls nobody back who has just gone further up', async () => {
  const { rerender, getByRole } = await render(<Conversation height={1000} />);
  const log = getByRole('log').element();
  await expect.poll(() => log.scrollTop).toBe(900);
  await rerender(<Conversation height={2000} />);
  await expect.poll(() => log.scrollTop).toBe(1900);
  // Right after the window has scrolled by itself.
  log.scrollTop = 300;
  await new Promise((resolve) => {
    log.addEventListener('scroll', resolve, { once: true });
  });
  await rerender(<Conversation height={3000} />);
  // The size is told before the second frame.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  expect(log.scrollTop).toBe(300);
});
