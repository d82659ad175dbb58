/** Reads pages one after the other, away from the main thread: a large one takes seconds. */
import { parentPort } from 'node:worker_threads';
import { cleanMarkdown } from './cleanMarkdown.ts';
import {
  extractMainContentHtml,
  htmlToMarkdown,
  isJsRenderedShell,
  parseHtmlMetadata,
} from './mainContent.ts';
import { countWords, scoreMarkdownQuality } from './markdownQuality.ts';
import { linksOfPage } from './pageLinks.ts';
import type { LinksJob, PageJob, ReadPage } from './pageReaders.ts';

/**
 * Both the raw and the cleaned text are scored. The quality is that of the cleaned one and the
 * reasons of both are merged without repeats, but isIncomplete goes by the raw score, before
 * cleaning can hide how little was found.
 */
function read(job: PageJob): ReadPage {
  const html = 'html' in job ? job.html : '';
  const markdownRaw = 'html' in job ? htmlToMarkdown(extractMainContentHtml(html, job.url)) : job.markdown;
  const metadata = parseHtmlMetadata(html);
  const markdownClean = cleanMarkdown(markdownRaw, html ? metadata.title : undefined);
  const raw = scoreMarkdownQuality(markdownRaw);
  const clean = scoreMarkdownQuality(markdownClean);
  return {
    ...metadata,
    markdownRaw,
    markdownClean,
    wordCount: countWords(markdownClean),
    quality: clean.quality,
    qualityReasons: [...new Set([...raw.reasons, ...clean.reasons])],
    isIncomplete: raw.quality === 'poor' || isJsRenderedShell(html, markdownRaw),
  };
}

// Must post one answer for each job: ask() takes the next message as the answer to what it sent.
// An error thrown here ends the thread and rejects that wait.
parentPort?.on('message', (job: PageJob | LinksJob) =>
  parentPort?.postMessage('linksOf' in job ? linksOfPage(job.linksOf, job.url) : read(job)),
);
