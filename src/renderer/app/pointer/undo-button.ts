/*
 * Hands a press of the undo button to the reversal that fits the present `undoable`; with none,
 * nothing happens.
 */
import { $, onPress } from '../../kit/elements.ts';
import { undoSend } from '../composer/outbox-view.ts';
import { undoDone, undoSnooze } from '../triage/triage.ts';
import { undoable } from '../undo.ts';

onPress($('undo-btn'), () => {
  switch (undoable?.kind) {
    case 'send':
      return void undoSend(undoable);
    case 'later':
      return void undoSnooze(undoable);
    case 'done':
      return void undoDone(undoable);
  }
});
