/*
 * Draws the notices and fact lists used when sharing, from props alone. Refusal is the alert box,
 * and BlockedNotice fills it with the message for one secret that was found. DocumentFacts and
 * KnowledgeFacts list what goes along with an item and end with the warning lines that
 * leftOutFacts builds.
 */
import { CircleAlert, FileText, Image, type LucideIcon, Paperclip } from 'lucide-react';
import { formatBytes } from '#renderer/chat/model/activity/browserRow.ts';
import { cn } from '#renderer/ui/cn.ts';
import { countOf } from '#shared/countOf.ts';
import { TYPE_LABELS } from '#shared/documents/typeLabels.ts';
import { blockingMessage, type SecretHit } from '#shared/secretHit.ts';
import type { OrgAnswers } from './queries.ts';

/** Why something was not shared or installed. Among a dialog's actions it has a line of its own above the buttons. */
export function Refusal({ text }: { text: string }) {
  return (
    <p
      role="alert"
      className="flex w-full gap-2 rounded-2 bg-failed-tint px-3 py-2 text-ui wrap-anywhere text-failed-ink"
    >
      <CircleAlert className="mt-px shrink-0" />
      {text}
    </p>
  );
}

export const BlockedNotice = ({ hit }: { hit: SecretHit }) => <Refusal text={blockingMessage(hit)} />;

/**
 * A warning colours the whole line, icon included; otherwise only the icon is muted.
 */
function Fact({ icon: Icon, text, warns = false }: { icon: LucideIcon; text: string; warns?: boolean }) {
  return (
    <li className={cn('flex gap-2 wrap-anywhere', warns && 'text-needs-ink')}>
      <Icon className={cn('mt-px shrink-0', !warns && 'text-ink-3')} />
      {text}
    </li>
  );
}

const factsStyles = 'grid gap-2 rounded-2 bg-well p-3 text-ui';
/**
 * Gives bare list items for the caller's own `ul`. The text is the key, so lines within one list
 * have to differ.
 */
const leftOutFacts = (lines: string[]) =>
  lines.map((line) => <Fact key={line} icon={CircleAlert} text={`Left out: ${line}`} warns />);

/**
 * Comparing `images` with 0 also keeps React from printing a bare 0 for a document without images.
 */
export function DocumentFacts({ facts }: { facts: NonNullable<OrgAnswers['previewAdd']['document']> }) {
  const { type, size, images, file, leftOut } = facts;
  return (
    <ul className={factsStyles}>
      <Fact icon={FileText} text={`${TYPE_LABELS[type]} · ${formatBytes(size)}`} />
      {images > 0 && <Fact icon={Image} text={`${countOf(images, 'image')} included`} />}
      {file && (
        <Fact icon={Paperclip} text={`Original file: ${file.originalName} (${formatBytes(file.size)})`} />
      )}
      {leftOutFacts(leftOut)}
    </ul>
  );
}

/**
 * Each count above zero adds one line: 2 images and 0 files give a single line about images.
 */
export function KnowledgeFacts({
  omittedImages,
  omittedFiles,
}: {
  omittedImages: number;
  omittedFiles: number;
}) {
  return (
    <ul className={factsStyles}>
      <Fact icon={FileText} text="Knowledge · its title, folder and text" />
      {leftOutFacts([
        ...(omittedImages > 0 ? [`${countOf(omittedImages, 'image')} on this computer`] : []),
        ...(omittedFiles > 0 ? [`${countOf(omittedFiles, 'file')} on this computer`] : []),
      ])}
    </ul>
  );
}
