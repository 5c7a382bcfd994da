/*
 * Tries pageCount on bare strings: the largest stated count wins over the page objects, and these
 * are counted only where no count is found.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageCount } from './pdf.ts';

test('the pages of a PDF are those its page tree states, else those it holds', () => {
  const page = '<</Type /Page /Parent 2 0 R>>';
  assert.equal(pageCount(`<</Type/Pages /Count 2>> <</Type /Pages\n/Count 3 /Kids [4 0 R]>> ${page}`), 3);
  assert.equal(pageCount(`${page} ${page} <</Type /Pages /Kids [<<>>]>>`), 2);
  assert.equal(pageCount('<</Type /PagesOfMine /Count 9>>'), 0);
});
