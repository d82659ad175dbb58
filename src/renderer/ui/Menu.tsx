import { Check, ChevronRight, type LucideIcon } from 'lucide-react';
import { DropdownMenu as Primitive } from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn.ts';
import { aboveToasts, raisedStyles } from './layers.ts';
import { returnToPage } from './pageFocus.ts';

interface MenuProps {
  /** The control that opens it: one button. */
  trigger: ReactNode;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  side?: ComponentProps<typeof Primitive.Content>['side'];
  align?: ComponentProps<typeof Primitive.Content>['align'];
  className?: string;
  children: ReactNode;
}

export function Menu({
  trigger,
  open,
  onOpenChange,
  side = 'bottom',
  align = 'start',
  className,
  children,
}: MenuProps) {
  return (
    // A modal menu would hide the page from screen readers while its controls still take the focus.
    <Primitive.Root modal={false} open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          // What was chosen may have led the owner elsewhere.
          onCloseAutoFocus={returnToPage}
          className={cn(
            raisedStyles,
            aboveToasts,
            'rise max-h-(--radix-dropdown-menu-content-available-height) min-w-56 overflow-auto p-1.5 text-ui shadow-2',
            className,
          )}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

const itemStyles =
  'flex min-h-7.5 items-center gap-2.5 rounded-2 px-2.5 outline-none select-none data-disabled:opacity-50 data-highlighted:bg-hover';

interface MenuItemProps {
  icon?: LucideIcon;
  onSelect: () => void;
  /** Removes or destroys something. */
  destructive?: boolean;
  disabled?: boolean;
  children: ReactNode;
}

export function MenuItem({ icon: Icon, onSelect, destructive, disabled, children }: MenuItemProps) {
  return (
    <Primitive.Item
      disabled={disabled}
      onSelect={onSelect}
      className={cn(itemStyles, destructive && 'text-failed-ink')}
    >
      {Icon && <Icon />}
      {children}
    </Primitive.Item>
  );
}

interface MenuChoiceProps<Value extends string> {
  /** Names the choice. */
  label: string;
  options: readonly {
    value: Value;
    label: string;
    icon?: LucideIcon;
    /** Drawn in place of the icon. */
    mark?: ReactNode;
  }[];
  value: Value;
  onValueChange: (value: Value) => void;
  /** The menu stays until its owner closes it. */
  keepOpen?: boolean;
}

/** A few alternatives of which one is on. */
export function MenuChoice<Value extends string>({
  label,
  options,
  value,
  onValueChange,
  keepOpen = false,
}: MenuChoiceProps<Value>) {
  return (
    <Primitive.RadioGroup aria-label={label} value={value}>
      {options.map(({ icon: Icon, mark, ...option }) => (
        <Primitive.RadioItem
          key={option.value}
          value={option.value}
          onSelect={(event) => {
            if (keepOpen) event.preventDefault();
            onValueChange(option.value);
          }}
          className={itemStyles}
        >
          {mark ?? (Icon && <Icon />)}
          <span className="min-w-0 flex-1 truncate">{option.label}</span>
          <Primitive.ItemIndicator>
            <Check className="size-3.5" />
          </Primitive.ItemIndicator>
        </Primitive.RadioItem>
      ))}
    </Primitive.RadioGroup>
  );
}

interface MenuCheckProps {
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  children: ReactNode;
}

/** A setting that is on or off. */
export function MenuCheck({ children, ...setting }: MenuCheckProps) {
  return (
    <Primitive.CheckboxItem {...setting} className={itemStyles}>
      {children}
      <span className="grid size-4 place-items-center rounded-1 border border-edge">
        <Primitive.ItemIndicator>
          <Check className="size-3" />
        </Primitive.ItemIndicator>
      </span>
    </Primitive.CheckboxItem>
  );
}

/** An item that opens more items beside it. */
export function MenuSub({
  icon: Icon,
  label,
  children,
}: {
  icon?: LucideIcon;
  label: string;
  children: ReactNode;
}) {
  return (
    <Primitive.Sub>
      <Primitive.SubTrigger className={cn(itemStyles, 'data-[state=open]:bg-hover')}>
        {Icon && <Icon />}
        <span className="flex-1">{label}</span>
        <ChevronRight className="size-3.5" />
      </Primitive.SubTrigger>
      <Primitive.Portal>
        <Primitive.SubContent
          sideOffset={8}
          collisionPadding={8}
          className={cn(
            raisedStyles,
            aboveToasts,
            'max-h-(--radix-dropdown-menu-content-available-height) max-w-80 min-w-48 overflow-auto p-1.5 text-ui shadow-2',
          )}
        >
          {children}
        </Primitive.SubContent>
      </Primitive.Portal>
    </Primitive.Sub>
  );
}

export function MenuSeparator() {
  return <Primitive.Separator className="mx-1 my-1.5 h-px bg-line" />;
}

/** Says what the items below it are about, or who is meant. */
export function MenuLabel({ children }: { children: ReactNode }) {
  return <Primitive.Label className="px-2.5 py-1 text-small text-ink-3">{children}</Primitive.Label>;
}
