/*
 * Renders what document tools report as one of three views: a specification, an outline or a
 * notice that a section was drafted. `isDocumentLifecycleResult` recognises such a result by its
 * `subType`, and `DocumentLifecycleCard` picks the view by the same member. The first two share
 * the `Card` frame, the third is a single line, and all of them lead to the document's page
 * through `useOpenDocument`.
 */
import {
  Check,
  Circle,
  CircleCheck,
  FileText,
  PencilLine,
  Ruler,
  Users,
  Volume2,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { isRecord } from '#shared/isRecord.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';

/**
 * `spec` and each member in it are optional, so a result with only an id and a name still gives a
 * card.
 */
interface SpecResult {
  subType: 'document_spec';
  id: string;
  name: string;
  spec?: { audience?: string; tone?: string; estimatedLength?: string; purpose?: string; sources?: string[] };
}

/**
 * `status` is a plain string rather than a union, so `OutlineCard` has to cope with values it
 * doesn't know.
 */
interface OutlineResult {
  subType: 'document_outline';
  id: string;
  name: string;
  outline?: {
    sections?: { id: string; title: string; description?: string; status: string; order: number }[];
  };
}

interface SectionDraftedResult {
  subType: 'section_drafted';
  id: string;
  sectionTitle: string;
  allDrafted?: boolean;
}

/** What a tool answers that plans, outlines or drafts a document. */
export type DocumentLifecycleResult = SpecResult | OutlineResult | SectionDraftedResult;

/**
 * Typed as a set of unknown so that `has` takes an unchecked `subType` without a cast. A further
 * sub type needs an entry here, a member in the union and a case in the switch.
 */
const SUB_TYPES: ReadonlySet<unknown> = new Set(['document_spec', 'document_outline', 'section_drafted']);

/**
 * Looks at `subType` alone; the other members are taken to be as the types declare them.
 */
export const isDocumentLifecycleResult = (result: unknown): result is DocumentLifecycleResult =>
  isRecord(result) && SUB_TYPES.has(result.subType);

/** How a document comes along, with the way to it. */
export function DocumentLifecycleCard({ data }: { data: DocumentLifecycleResult }) {
  switch (data.subType) {
    case 'document_spec':
      return <SpecCard data={data} />;
    case 'document_outline':
      return <OutlineCard data={data} />;
    case 'section_drafted':
      return <SectionDraftedCard data={data} />;
    // The union is exhausted above, so this is reached only by a value that doesn't keep to its
    // type.
    default:
      return null;
  }
}

function SpecCard({ data: { id, name, spec } }: { data: SpecResult }) {
  // Pairs each icon with its fact in display order. Missing and empty facts are skipped one by
  // one, and the paragraph goes too when none has text, so no empty row takes up space in the
  // card.
  const facts: [LucideIcon, string | undefined][] = [
    [Users, spec?.audience],
    [Volume2, spec?.tone],
    [Ruler, spec?.estimatedLength],
  ];
  return (
    <Card id={id} title={name}>
      {facts.some(([, text]) => text) && (
        <p className="flex flex-wrap gap-1">
          {facts.map(
            ([Icon, text]) =>
              text && (
                <Pill key={text} className="bg-hover">
                  <Icon />
                  {text}
                </Pill>
              ),
          )}
        </p>
      )}
      {spec?.purpose && <p className="text-ink-2">{spec.purpose}</p>}
      {spec?.sources && spec.sources.length > 0 && <p>Sources: {spec.sources.join(', ')}</p>}
    </Card>
  );
}

/**
 * The label is read out by screen readers, since the icon and its colour are all that show the
 * status.
 */
const STATUS_ICONS = new Map<string, [icon: LucideIcon, label: string, className: string]>([
  ['pending', [Circle, 'Pending', 'text-ink-3']],
  ['drafted', [PencilLine, 'Drafted', 'text-running-ink']],
  ['approved', [CircleCheck, 'Approved', 'text-done-ink']],
]);

function OutlineCard({ data: { id, name, outline } }: { data: OutlineResult }) {
  // `toSorted` returns a new array, so the tool's result keeps its own order. The numbers shown
  // come from the sorted position: orders 10, 20 and 40 appear as 1, 2 and 3.
  const sections = (outline?.sections ?? []).toSorted((a, b) => a.order - b.order);
  return (
    <Card id={id} title={`${name} — Outline`}>
      <ol className="space-y-1">
        {sections.map((section, index) => {
          // An unknown status is shown as pending. The last fallback satisfies the type checker,
          // as `get` may return undefined by its type although the 'pending' entry exists.
          const [Icon, label, className] = STATUS_ICONS.get(section.status) ??
            STATUS_ICONS.get('pending') ?? [Circle, '', ''];
          return (
            <li key={section.id} className="flex gap-2">
              <span className="text-ink-3">{index + 1}.</span>
              <Icon role="img" aria-label={label} className={cn('mt-0.5 size-3.5!', className)} />
              <span className="min-w-0">
                <b className="font-medium">{section.title}</b>
                {section.description && <span className="text-ink-2"> — {section.description}</span>}
              </span>
            </li>
          );
        })}
      </ol>
    </Card>
  );
}

/**
 * Takes no `Card`: a drafted section is a short notice, and the pill is added only once
 * `allDrafted` is set.
 */
function SectionDraftedCard({ data }: { data: SectionDraftedResult }) {
  const open = useOpenDocument(data.id);
  return (
    <p className="flex flex-wrap items-center gap-1.5 text-ui text-ink-2">
      <Check className="size-3.5! text-done-ink" />
      <span>
        Drafted: <b>{data.sectionTitle}</b>
      </span>
      {data.allDrafted && <Pill tone="done">All sections complete</Pill>}
      <button type="button" onClick={open} className="rounded-1 font-medium text-accent-ink hover:underline">
        Open
      </button>
    </p>
  );
}

/**
 * The hook is called here, so the cards that use this frame only pass the id along.
 */
function Card({ id, title, children }: { id: string; title: string; children: ReactNode }) {
  const open = useOpenDocument(id);
  return (
    <section className="space-y-2 rounded-3 border border-line bg-well p-3 text-ui">
      <h4 className="flex items-center gap-2 font-medium">
        <FileText />
        {title}
      </h4>
      {children}
      <Button size="sm" onClick={open}>
        Open in Editor
      </Button>
    </section>
  );
}

/** Leads to the page of a document. */
export function useOpenDocument(id: string): () => void {
  // Being a hook, it has to be called while rendering; the function it returns is for the click.
  const navigate = useNavigate();
  // Encoding keeps the id within one path segment: 'a/b' becomes 'a%2Fb' instead of adding a level
  // to the route.
  return () => void navigate(`/artifacts/${encodeURIComponent(id)}`);
}
