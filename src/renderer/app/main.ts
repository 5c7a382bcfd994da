const buildLine = document.querySelector('#build-line');

async function showVersion(): Promise<void> {
  const { version } = await vtr.about();
  if (buildLine) buildLine.textContent = `Version ${version}`;
}

void showVersion();
