import { Ellipsis, type LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Button, type ButtonProps } from './Button.tsx';
import { cn } from './cn.ts';
import { Tooltip } from './Tooltip.tsx';

interface IconButtonProps extends Omit<ButtonProps, 'children' | 'aria-label'> {
  icon: LucideIcon;
  /** Its name, shown as a tooltip and read out. */
  label: string;
  tooltipSide?: ComponentProps<typeof Tooltip>['side'];
}

export function IconButton({
  icon: Icon,
  label,
  tooltipSide,
  size = 'sm',
  className,
  pending,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip text={label} side={tooltipSide}>
      <Button
        variant="quiet"
        size={size}
        {...rest}
        pending={pending}
        aria-label={label}
        className={cn(
          'px-0',
          size === 'sm' ? 'w-7' : 'w-8',
          // The menu of a row among many. Anywhere else it stands in sight.
          Icon === Ellipsis && 'on-approach',
          className,
        )}
      >
        {!pending && <Icon className="size-4!" />}
      </Button>
    </Tooltip>
  );
}
