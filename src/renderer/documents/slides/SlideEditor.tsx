/*
 * Chooses between editing a deck and converting one, by looking at the content alone. Structured
 * decks go to the canvas editor; anything else gets a notice with a button that asks the server
 * for a conversion. The converted text is handed to the page through `onChange`, comes back as new
 * content, and so brings up the canvas editor without any further state.
 */
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { EditorProps } from '../page/editors.ts';
import { SlideThumbnail } from '../thumbnails/SlidesThumb.tsx';
import { PptxCanvasEditor, type SlideEditorProps } from './PptxCanvasEditor.tsx';

export function SlideEditor({ artifact, content, isEditable, onChange }: EditorProps) {
  const props = { artifactId: artifact.id, content, isEditable, onChange };
  // Structured decks are JSON objects, so the first character after any white space decides. Empty
  // content also counts as not structured.
  return content.trimStart().startsWith('{') ? (
    <PptxCanvasEditor {...props} />
  ) : (
    <LegacyMigrationBanner {...props} />
  );
}

function LegacyMigrationBanner({ artifactId, onChange }: SlideEditorProps) {
  const utils = api.useUtils();
  const { mutate, isPending } = api.artifacts.migrateSlideArtifact.useMutation({
    // The second argument is what `mutate` was called with, so the id belongs to the deck that was
    // converted.
    onSuccess: ({ content }, { id }) => {
      toast.success('Deck migrated to the new structured format.');
      onChange(content);
      // Makes the cached artifact stale so that it is fetched again. Nothing waits for this, as
      // the page already has the new content.
      void utils.artifacts.getById.invalidate({ id });
    },
    onError: toastError,
  });
  return (
    <div className="m-auto grid justify-items-center">
      {artifactId && (
        <div className="w-36 border border-line">
          <SlideThumbnail id={artifactId} />
        </div>
      )}
      <EmptyState
        title="Legacy slide deck"
        text="This deck was created with the old Markdown-based slide format. Click below to convert it into the new structured format so you can edit it on the canvas. The conversion is best-effort — text, bullets, and layouts are preserved."
        action={
          <Button
            variant="accent"
            disabled={!artifactId}
            pending={isPending}
            onClick={() => artifactId && mutate({ id: artifactId })}
          >
            {isPending ? 'Migrating…' : 'Migrate deck'}
          </Button>
        }
      />
    </div>
  );
}
