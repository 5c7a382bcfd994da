import type { World } from './world.ts';

/** While a window of another program asks the person something, the page takes no presses and no keys. */
export function coverPage(world: World): void {
  let uncover = () => {};

  world.calls.cover = () => {
    uncover();
    const { shield, lift } = world.layOver('.shield { background: rgb(0 0 0 / 25%); }');
    const dead = ['click', 'auxclick', 'contextmenu', 'wheel', 'dragenter', 'dragover', 'drop'];
    for (const name of dead) {
      shield.addEventListener(name, (event) => {
        event.preventDefault();
        event.stopPropagation();
      });
    }
    shield.addEventListener('pointerdown', () => world.post('cover-pressed'));
    world.keyTaker = () => true;
    uncover = () => {
      uncover = () => {};
      world.keyTaker = undefined;
      lift();
    };
  };
  world.calls.uncover = () => uncover();
}
