import { Popover as Primitive } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn.ts';
import { raisedStyles } from './layers.ts';

interface PopoverProps {
  /** The control that opens it: one button. */
  trigger: ReactNode;
  /** Names what opens. */
  label: string;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  side?: ComponentProps<typeof Primitive.Content>['side'];
  align?: ComponentProps<typeof Primitive.Content>['align'];
  /** The focus stays where it is, such as in a text that is being typed. */
  leavesFocus?: boolean;
  className?: string;
  children: ReactNode;
}

export function Popover({
  trigger,
  label,
  open,
  onOpenChange,
  side = 'bottom',
  align = 'start',
  leavesFocus = false,
  className,
  children,
}: PopoverProps) {
  const onAutoFocus = (event: Event) => leavesFocus && event.preventDefault();
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          aria-label={label}
          side={side}
          align={align}
          sideOffset={8}
          collisionPadding={12}
          onOpenAutoFocus={onAutoFocus}
          onCloseAutoFocus={onAutoFocus}
          className={cn(
            raisedStyles,
            'rise max-h-(--radix-popover-content-available-height) w-72 overflow-auto p-3 text-ui shadow-2',
            className,
          )}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
