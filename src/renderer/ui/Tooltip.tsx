import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';

export const TooltipProvider = Primitive.Provider;

interface TooltipProps {
  text: ReactNode;
  /** A second line, for a control that needs explaining. */
  description?: ReactNode;
  side?: ComponentProps<typeof Primitive.Content>['side'];
  align?: ComponentProps<typeof Primitive.Content>['align'];
  delayMs?: number;
  /** Closes as soon as the pointer leaves the control. */
  closeOnLeave?: boolean;
  /** The control that it explains: one element. */
  children: ReactNode;
}

export function Tooltip({
  text,
  description,
  side = 'top',
  align = 'center',
  delayMs,
  closeOnLeave = false,
  children,
}: TooltipProps) {
  return (
    <Primitive.Root disableHoverableContent={closeOnLeave} delayDuration={delayMs}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          align={align}
          sideOffset={6}
          collisionPadding={8}
          className="fade z-50 max-w-68 rounded-2 bg-raised px-2.5 py-1.5 text-small text-ink shadow-2"
        >
          {description ? (
            <>
              <b className="text-ui">{text}</b>
              <p className="text-ink-2">{description}</p>
            </>
          ) : (
            text
          )}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
