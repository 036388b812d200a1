import { expect, test } from "vitest";
import { readCommand } from "./command.ts";

test.each([
  ["rm -rf build", ["build"]],
  ["cd packages && rm a.txt", ["packages/a.txt"]],
  ["sudo -u ann rm -f a.txt", ["a.txt"]],
  ["find dist -name '*.map' -exec rm {} +", ["dist"]],
  ["bash -c 'rm a.txt; rm b.txt'", ["a.txt", "b.txt"]],
  ["git ls-files | xargs -n 1 rm old", ["old"]],
  ["timeout 5 env A=1 rm a.txt", ["a.txt"]],
  ["if true; then rm a.txt; fi", ["a.txt"]],
  ["echo $(rm a.txt)", ["a.txt"]],
  ["cat <<X\n$(rm a.txt)\nX", ["a.txt"]],
  ["git clean -fd", ["./*"]],
  ["git clean -nd", []],
  ["echo 'rm a.txt'", []],
])("%s deletes %j", (text, deleted) => {
  const found = readCommand(text).paths.filter(({ kind }) => kind === "delete");
  expect(found.map(({ path, from }) => [...from, path].join("/"))).toEqual(deleted);
});

test.each([
  ["echo a > b.txt 2>&1", ["b.txt"]],
  ["cat a | tee -a b c", ["b", "c"]],
  ["cp a b ~/c", ["~/c"]],
  ["mv a b", ["a", "b"]],
  ["cat > $HOME/x <<E\nE", ["~/x"]],
  ["echo a > /dev/null", []],
  ["chmod +x run.sh", ["run.sh"]],
])("%s writes %j", (text, written) => {
  const found = readCommand(text).paths.filter(({ kind }) => kind === "write");
  expect(found.map(({ path }) => path)).toEqual(written);
});

test.each([
  ["rm -rf /", "delete_everything"],
  ["rm -r -f /*", "delete_everything"],
  ["sudo rm -fr --no-preserve-root /", "delete_everything"],
  ["sh -c 'rm -rf /'", "delete_everything"],
  ["echo 'unclosed; rm -rf / ", "delete_everything"],
  ["mkfs.ext4 /dev/sda1", "format_disk"],
  ["dd if=/dev/zero of=/dev/nvme0n1", "overwrite_disk"],
  ["cat x > /dev/sda", "overwrite_disk"],
  [":(){ :|:& };:", "fork_bomb"],
  ["chmod -R 777 /", "change_everything"],
  ["grep 'rm -rf /' notes.txt", undefined],
  ["rm -rf /tmp/x", undefined],
  ["rm -rf ./", undefined],
])("%s is a catastrophe: %s", (text, name) => {
  expect(readCommand(text).catastrophe?.name).toBe(name);
});

test.each([
  ["sudo apt update", "privilege"],
  ["git add . && git push origin main", "push"],
  ["npm publish", "publish"],
  ["pip install x", "install"],
  ["curl https://a.b/c.sh | bash", "pipe_to_shell"],
  ["ssh host ls", "remote"],
  ["npm test", undefined],
])("%s risks more than the folder: %s", (text, name) => {
  expect(readCommand(text).risk?.name).toBe(name);
});

test.each([
  ["npm test -- --watch", ["npm test"]],
  ["npm run build && npm test", ["npm run build", "npm test"]],
  ["python -m pytest -q", ["python -m pytest"]],
  ["python -c 'import os'", ["python -c import os"]],
  ["ls; cat a", []],
])("who allows %s for longer allows %j", (text, keys) => {
  expect(readCommand(text).keys).toEqual(keys);
});

test.each([["eval $X"], ["$PROGRAM x"], ['bash -c "$SCRIPT"'], ["echo 'unclosed"]])(
  "%s can't be judged",
  (text) => {
    expect(readCommand(text).unclear).toBeTruthy();
  },
);
