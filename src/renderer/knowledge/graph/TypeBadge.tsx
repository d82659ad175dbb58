/*
 * Marks an entity type by its colour, as a bare dot or as a labelled pill that contains one.
 */
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { typeColor, typeLabel } from './entities.ts';

/** The colour of an entity type, or a document's square for "file". */
export function TypeDot({ type, className }: { type: string; className?: string }) {
  return (
    <span
      className={cn('size-2.5 shrink-0', type === 'file' ? 'rounded-[2px]' : 'rounded-full', className)}
      style={{ background: typeColor(type) }}
    />
  );
}

/**
 * Border and dot both use typeColor, so a type without a colour of its own gets that of "other" in
 * both.
 */
export function TypeBadge({ type }: { type: string }) {
  return (
    <Pill className="border bg-transparent" style={{ borderColor: typeColor(type) }}>
      <TypeDot type={type} className="size-2" />
      {typeLabel(type)}
    </Pill>
  );
}
