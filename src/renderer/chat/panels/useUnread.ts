import { useEffect, useState, type RefObject } from 'react';

/** Less than half a line. */
const HIDDEN_PX = 10;

/** A long text of its own, or the end of the card that lies under its answers. */
function unreadIn(card: HTMLElement): HTMLElement | undefined {
  const long = [...card.querySelectorAll<HTMLElement>('[role=group][tabindex="0"]')];
  const text = long.find((box) => box.scrollHeight - box.clientHeight - box.scrollTop > HIDDEN_PX);
  if (text) return text;
  const answers = card.querySelector<HTMLElement>(':scope > [data-slot=chat-card-actions]');
  const last = answers?.previousElementSibling;
  if (!answers || !(last instanceof HTMLElement)) return undefined;
  const hidden = last.getBoundingClientRect().bottom - answers.getBoundingClientRect().top;
  return hidden > HIDDEN_PX ? last : undefined;
}

const scrollerOf = (element: HTMLElement | null): HTMLElement =>
  !element || element === document.body
    ? document.documentElement
    : element.scrollHeight > element.clientHeight && getComputedStyle(element).overflowY !== 'visible'
      ? element
      : scrollerOf(element.parentElement);

/**
 * While something of a question lies out of sight: shows more of it. The answers stay in view, and could be given by
 * whoever takes the beginning for the whole.
 */
export function useUnread(card: RefObject<HTMLElement | null>): (() => void) | undefined {
  const [isUnread, setIsUnread] = useState(false);
  useEffect(() => {
    const look = () => setIsUnread(card.current !== null && unreadIn(card.current) !== undefined);
    const observer = new ResizeObserver(look);
    if (card.current) observer.observe(card.current);
    document.addEventListener('scroll', look, { capture: true, passive: true });
    window.addEventListener('resize', look);
    return () => {
      observer.disconnect();
      document.removeEventListener('scroll', look, true);
      window.removeEventListener('resize', look);
    };
  }, [card]);
  if (!isUnread) return undefined;
  return () => {
    const scroller = scrollerOf((card.current && unreadIn(card.current)) ?? null);
    scroller.scrollBy({ top: scroller.clientHeight * 0.7, behavior: 'smooth' });
  };
}
