import { type Channel, heed } from './connection.ts';
import type { TargetInfo } from './devtools.ts';
import type { KeyPress } from './key-press.ts';
import { type EnginePage, watchKeys } from './page.ts';

const WORLD = 'viewer-keys';
const WIRE = '__pressed';

/**
 * The viewer of PDF files lives in frames of its own, one in the other, where the page around it hears no keys. Each is
 * stopped as it comes until we listen in it.
 */
export function watchViewerKeys(page: EnginePage, pressed: (press: KeyPress) => void): void {
  const follow = (channel: Channel) => {
    channel.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => listen(channel.frame(sessionId), targetInfo));
    channel.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  };
  const listen = (frame: Channel, { type }: TargetInfo) => {
    if (type === 'iframe') {
      follow(frame);
      frame.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name === WIRE) heed(() => pressed(JSON.parse(payload)));
      });
      const source = `(${watchKeys()})({ post: (_kind, press) => ${WIRE}(JSON.stringify(press)) }, true);`;
      frame.tell('Page.enable');
      frame.tell('Runtime.enable');
      frame.tell('Runtime.addBinding', { name: WIRE, executionContextName: WORLD });
      frame.tell('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD });
    }
    frame.tell('Runtime.runIfWaitingForDebugger');
  };
  page.opened.then(({ channel }) => follow(channel)).catch(() => {});
}
