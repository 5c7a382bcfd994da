// Runs in a thread of its own: reads each long message that somebody opens.
import { answerEach, asBuffer } from '../../sync/reading-threads.ts';
import { type Opening, readOpened } from './opened-body.ts';

answerEach(({ raw, html }: Opening) => readOpened({ raw: raw && asBuffer(raw), html }));
