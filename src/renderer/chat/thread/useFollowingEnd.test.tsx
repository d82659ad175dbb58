import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { useScrollFollowing } from '../session/useScrollFollowing.ts';
import { useFollowingEnd } from './useFollowingEnd.ts';

function Conversation({
  height,
  above = 0,
  shown = 100,
}: {
  height: number;
  above?: number;
  shown?: number;
}) {
  const { scrollRef, ...following } = useScrollFollowing();
  const { setContent } = useFollowingEnd(following, '');
  return (
    <div ref={scrollRef} role="log" style={{ height: shown, overflowY: 'auto' }}>
      <div ref={setContent}>
        <div style={{ height: above }} />
        <div style={{ height }} />
      </div>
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

it('stays at the end when another size of the window moves the view', async () => {
  const { rerender, getByRole } = await render(<Conversation above={1000} height={1000} />);
  const log = getByRole('log').element();
  await expect.poll(() => log.scrollTop).toBe(1900);
  // No longer a scroll that the window made itself.
  await new Promise((resolve) => setTimeout(resolve, 200));
  // As the window does it: laid out, and told as a scroll before the new size is told.
  const above = log.querySelector<HTMLElement>(':scope > div > div');
  log.style.height = '30px';
  above!.style.height = '800px';
  log.scrollTop = 1700;
  await expect.poll(() => log.scrollTop).toBe(1770);
  await rerender(<Conversation above={800} height={1200} shown={30} />);
  await expect.poll(() => log.scrollTop).toBe(1970);
});
