// Runs in a thread of its own: reads each long calendar that came with a message.
import { parseInvite } from '@veltrane/desktop-core/reading';
import { answerEach } from '../../sync/reading-threads.ts';

answerEach(async (calendar: string) => parseInvite(calendar));
