import { useContext, useEffect, type RefObject } from 'react';
import { ChatSessionContext } from '../session/chatSessionContext.ts';
import type { Following } from '../thread/useFollowingEnd.ts';

/** What stands under a card at the end of a conversation. */
const BELOW_PX = 48;

/** A conversation shows its end, but a card that is taller than the view has to be read from its top. */
export function useShownFromTop(card: RefObject<HTMLElement | null>, outsideChat?: Following): void {
  const chat = useContext(ChatSessionContext);
  const { scrollContainer, userHasScrolledUpRef, markProgrammaticScroll } = outsideChat ?? chat ?? {};
  useEffect(() => {
    if (!scrollContainer || !userHasScrolledUpRef) return undefined;
    let isFollowing = true;
    const observer = new ResizeObserver(() => {
      const element = card.current;
      if (!element || !scrollContainer.contains(element) || userHasScrolledUpRef.current) return;
      if (element.offsetHeight + BELOW_PX < scrollContainer.clientHeight) return;
      isFollowing = false;
      userHasScrolledUpRef.current = true;
      element.scrollIntoView({ block: 'start', behavior: 'instant' });
      markProgrammaticScroll?.();
    });
    // Not the card itself: it may grow while the owner types into it.
    observer.observe(scrollContainer);
    return () => {
      observer.disconnect();
      // Once it is answered, the reply goes on at the end.
      if (!isFollowing) userHasScrolledUpRef.current = false;
    };
  }, [card, scrollContainer, userHasScrolledUpRef, markProgrammaticScroll]);
}
