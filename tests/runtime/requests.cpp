// Requests between sessions and threads, window messages, timers, and the loop that takes them.
#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "runtime/objmgr/objmgr.h"
#include "platform/message/queue.h"

namespace kx {
namespace {

using Work = std::function<void(ObThis*)>;

class Post final : public ObRequest {
 public:
  explicit Post(Work work, std::atomic<int>* cancelled = nullptr) : work_(std::move(work)), cancelled_(cancelled) {}
  int32_t execute(ObThis* s) override {
    work_(s);
    return 0;
  }
  void cancel(ObThis*) override {
    if (cancelled_) ++*cancelled_;
  }
  bool isLocal() const override { return true; }

 private:
  const Work work_;
  std::atomic<int>* const cancelled_;
};

class Reply final : public ObRequest {
 public:
  int32_t execute(ObThis*) override { return queue_failed; }
  bool isSync() const override { return true; }
  bool isReply() const override { return true; }
};

// A call into another session: the sender waits, and answers calls back meanwhile.
class Call final : public ObRequest {
 public:
  Call(ObThis* from, Work work) : from_(from), work_(std::move(work)) { id = ob_get_queue_id(from); }
  int32_t execute(ObThis* s) override {
    work_(s);
    auto reply = std::make_shared<Reply>();
    reply->sequence = sequence;
    return ob_add_request(from_, reply);
  }
  bool isSync() const override { return true; }

 private:
  ObThis* const from_;
  const Work work_;
};

struct FromPeer final : ObOutsideRequest {
  FromPeer(const void* peer, Work work, const CallId& call = new_guid())
      : ObOutsideRequest(peer), work(std::move(work)) {
    id = call;
  }
  int32_t execute(ObThis* s) override {
    work(s);
    return 0;
  }
  bool isSync() const override { return true; }
  const Work work;
};

int32_t call(ObThis* from, ObThis* to, Work work) {
  auto request = std::make_shared<Call>(from, std::move(work));
  from->request_queue->expectReply(request->sequence);
  if (const int32_t status = ob_add_request(to, request); status < 0) return status;
  RequestPtr reply;
  return ob_wait_for_reply(from, reply, to->owner_thread);
}

// On a thread of its own until the end of the scope.
class Helper {
 public:
  Helper() : session(ob_mgr_init()) {
    set_current_session(nullptr);
    ob_set_mode(session, SessionMode::deployed);
    EXPECT_EQ(ob_activate_session(session), 0);
    EXPECT_EQ(ob_activate_session(session), queue_failed);
  }
  ~Helper() {
    EXPECT_EQ(ob_deactivate_session(session, true), 0);
    join_session_threads();
  }
  operator ObThis*() const { return session; }
  ObThis* const session;
};

TEST(RequestThreads, PostsArriveInOrderAndNoneIsLost) {
  constexpr int posters = 4, posts = 5'000;
  std::vector<int> last(posters, -1);
  int arrived = 0;
  {
    const Helper session;
    std::vector<std::jthread> threads;
    for (int p = 0; p < posters; ++p) {
      threads.emplace_back([&, p] {
        for (int i = 0; i < posts; ++i) {
          const Work work = [&, p, i](ObThis* s) {
            EXPECT_EQ(s, rt_get_current_this());
            EXPECT_EQ(std::exchange(last[p], i), i - 1);
            ++arrived;
          };
          EXPECT_EQ(ob_add_request(session, std::make_shared<Post>(work)), 0);
        }
      });
    }
    threads.clear();
  }
  EXPECT_EQ(arrived, posters * posts);
}

TEST(RequestThreads, CallsBackRunWhileTheCallerWaits) {
  const Helper a, b;
  int depth = 0;
  std::latch done(1);
  const Work work = [&](ObThis*) {
    const int32_t result = call(a, b, [&](ObThis* in_b) {
      EXPECT_EQ(call(in_b, a, [&](ObThis*) { ++depth; }), 0);
      ++depth;
    });
    EXPECT_EQ(result, 0);
    done.count_down();
  };
  ob_add_request(a, std::make_shared<Post>(work));
  done.wait();
  EXPECT_EQ(depth, 2);
}

// Independent calls in opposite directions would wait for each other for ever.
TEST(RequestThreads, MutualWaitsAreNoticed) {
  const Helper a, b;
  for (int round = 0; round < 50; ++round) {
    std::latch both(2), done(2);
    std::atomic<int> aborted = 0;
    const auto work = [&](ObThis* from, ObThis* to) {
      return std::make_shared<Post>([&, from, to](ObThis*) {
        both.arrive_and_wait();
        const int32_t result = call(from, to, [](ObThis*) {});
        EXPECT_TRUE(result == 0 || result == queue_aborted);
        aborted += result == queue_aborted;
        done.count_down();
      });
    };
    ob_add_request(a, work(a, b));
    ob_add_request(b, work(b, a));
    done.wait();
    EXPECT_LE(aborted, 1);
  }
}

// One session asks another, which asks a peer. The peer first has a question of its own, which leads back to the first.
TEST(RequestThreads, NoCallIsGivenUpThatHasBeenBegun) {
  const Helper a, b;
  const int peer = 0;
  const Work ask_peer = [&](ObThis* in_b) {
    const uint32_t question = Reply().sequence;
    in_b->request_queue->expectReply(question, &peer);
    const Work work = [&, question](ObThis* s) {
      EXPECT_EQ(call(s, a, [](ObThis*) {}), 0);
      s->request_queue->addRequest(std::make_shared<ObDataRequest>(question, &peer));
    };
    in_b->request_queue->addRequest(std::make_shared<FromPeer>(&peer, work));
    RequestPtr answer;
    EXPECT_EQ(ob_wait_for_reply(in_b, answer), 0);
  };
  for (int round = 0; round < 200; ++round) {
    std::latch done(1);
    const Work work = [&](ObThis* in_a) {
      EXPECT_EQ(call(in_a, b, ask_peer), 0);
      done.count_down();
    };
    ob_add_request(a, std::make_shared<Post>(work));
    done.wait();
  }
}

// One session waits for another, which asks a peer. The peer can't answer before it has asked the first session, itself
// or by way of a third one.
TEST(RequestThreads, ACallComesBackThroughAPeer) {
  const Helper a, b, c;
  const int peer = 0;
  for (const bool directly : {true, false}) {
    std::latch begun(1), done(directly ? 2 : 3);
    const Work ask_peer = [&](ObThis* in_b) {
      begun.wait();
      const uint32_t question = Reply().sequence;
      in_b->request_queue->expectReply(question, &peer);
      const Work answer = [=, &peer](ObThis*) {
        in_b->request_queue->addRequest(std::make_shared<ObDataRequest>(question, &peer));
      };
      const Work pass_on = [&a, &done, answer](ObThis* in_c) {
        EXPECT_EQ(call(in_c, a, answer), 0);
        done.count_down();
      };
      const CallId id = ob_get_queue_id(in_b);
      if (directly) ob_add_request(a, std::make_shared<FromPeer>(&peer, answer, id));
      else ob_add_request(c, std::make_shared<FromPeer>(&peer, pass_on, id));
      RequestPtr reply;
      EXPECT_EQ(ob_wait_for_reply(in_b, reply), 0);
      done.count_down();
    };
    const Work ask_b = [&](ObThis* in_a) {
      begun.count_down();
      EXPECT_EQ(call(in_a, b, [](ObThis*) {}), 0);
      done.count_down();
    };
    ob_add_request(b, std::make_shared<Post>(ask_peer));
    ob_add_request(a, std::make_shared<Post>(ask_b));
    done.wait();
  }
}

// Two calls wait for each other, one of them in three sessions. Neither is given up.
TEST(RequestThreads, OneOfTwoCallsRunsInTheMidstOfTheOther) {
  const Helper a, b, c;
  const Work nothing = [](ObThis*) {};
  for (int round = 0; round < 50; ++round) {
    std::latch both(2), done(2);
    const Work ask_b = [&](ObThis* in_a) {
      both.arrive_and_wait();
      EXPECT_EQ(call(in_a, b, nothing), 0);
      done.count_down();
    };
    const Work ask_c = [&](ObThis* in_b) {
      both.arrive_and_wait();
      EXPECT_EQ(call(in_b, c, [&](ObThis* in_c) { EXPECT_EQ(call(in_c, a, nothing), 0); }), 0);
      done.count_down();
    };
    ob_add_request(a, std::make_shared<Post>(ask_b));
    ob_add_request(b, std::make_shared<Post>(ask_c));
    done.wait();
  }
}

// In a ring of three, one call is given up. Another session may have asked for something in the same call: it has just
// answered whoever made the call, and a destructor still runs there.
TEST(RequestThreads, OnlyTheRequestIsGivenUpThatALoserWaitsFor) {
  struct Question final : ObRequest {
    Question(const CallId& call, Work work) : work(std::move(work)) { id = call; }
    int32_t execute(ObThis* s) override {
      work(s);
      return 0;
    }
    bool isSync() const override { return true; }
    const Work work;
  };
  const Helper a, b, c;
  for (int round = 0; round < 50; ++round) {
    std::latch begun(2), asked(1), done(3);
    const Work in_ring = [&](ObThis* in_b) {
      begun.count_down();
      asked.wait();
      EXPECT_EQ(call(in_b, c, [&](ObThis* in_c) { call(in_c, a, [](ObThis*) {}); }), 0);
      done.count_down();
    };
    const Work last = [&](ObThis* in_a) {
      begun.count_down();
      while (in_a->request_queue->waiting().empty()) std::this_thread::yield();
      call(in_a, b, [](ObThis*) {});
      done.count_down();
    };
    ob_add_request(b, std::make_shared<Post>(in_ring));
    ob_add_request(a, std::make_shared<Post>(last));
    begun.wait();
    ob_add_request(b, std::make_shared<Question>(ob_get_queue_id(a), [&](ObThis*) { done.count_down(); }));
    asked.count_down();
    done.wait();
  }
}

TEST(RequestThreads, ShutDownAtAnyMoment) {
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> ran = 0, cancelled = 0, refused = 0;
    std::jthread poster;
    {
      ObThis* const s = ob_mgr_init();
      set_current_session(nullptr);
      ob_activate_session(s);
      std::latch started(1);
      std::atomic<bool> gone = false;
      poster = std::jthread([&, s] {
        for (int i = 0; i < 200; ++i) {
          refused += ob_add_request(s, std::make_shared<Post>([&](ObThis*) { ++ran; }, &cancelled)) < 0;
          if (i == 20) started.count_down();
        }
        gone = true;
      });
      started.wait();
      EXPECT_EQ(ob_deactivate_session(s, false), 0);
      poster.join();
      EXPECT_EQ(ob_add_request(s, std::make_shared<Post>([](ObThis*) {})), queue_failed);
      ob_mgr_terminate(s);
    }
    join_session_threads();
    EXPECT_EQ(ran + cancelled + refused, 200);
  }
}

TEST(Requests, RepliesFindTheirWait) {
  ObThis s;
  ObRequestQueue& queue = *s.request_queue;
  const auto reply = [](uint32_t sequence) {
    auto r = std::make_shared<Reply>();
    r->sequence = sequence;
    return r;
  };
  queue.expectReply(1);
  queue.expectReply(2);
  EXPECT_EQ(queue.addRequest(reply(3)), queue_nobody_waits);
  EXPECT_EQ(queue.addRequest(reply(1)), 0);
  EXPECT_FALSE(queue.replyReady());  // the upper wait comes first
  EXPECT_EQ(queue.addRequest(reply(2)), 0);
  RequestPtr taken;
  EXPECT_EQ(queue.takeReply(taken), 0);
  EXPECT_EQ(taken->sequence, 2u);
  queue.abortWaits();
  EXPECT_EQ(queue.takeReply(taken), queue_aborted);
}

TEST(Requests, ALostLinkEndsOnlyItsOwnWaits) {
  ObThis s;
  ObRequestQueue& queue = *s.request_queue;
  const int lost = 0, other = 0;
  queue.expectReply(1, &other);
  queue.expectReply(2, &lost);
  queue.expectReply(3, &lost);
  EXPECT_EQ(queue.addRequest(std::make_shared<ObDataRequest>(3, &other)), queue_nobody_waits);
  EXPECT_EQ(queue.addRequest(std::make_shared<ObDataRequest>(3, &lost)), 0);
  queue.abortWaits(&lost);
  RequestPtr taken;
  EXPECT_EQ(queue.takeReply(taken), 0);  // it had come in time
  EXPECT_EQ(queue.takeReply(taken), queue_aborted);
  EXPECT_FALSE(queue.replyReady());
}

// It can't answer before it has its own answer.
TEST(Requests, WhoWaitsForAPeerServesItsCalls) {
  const auto request_of = [](const void* from) { return std::make_shared<FromPeer>(from, [](ObThis*) {}); };
  ObThis s;
  s.owner_thread = ::pthread_self();
  ObRequestQueue& queue = *s.request_queue;
  const int peer = 0, other = 0;
  std::jthread([&] {
    queue.addRequest(request_of(&other));
    queue.addRequest(request_of(&peer));
  }).join();
  EXPECT_FALSE(queue.hasRequests(ObRequestQueue::nested));
  queue.expectReply(1, &peer);
  // What has come before the answer runs first, what comes after it doesn't.
  queue.addRequest(std::make_shared<ObDataRequest>(1, &peer));
  EXPECT_FALSE(queue.replyReady());
  std::jthread([&] { queue.addRequest(request_of(&peer)); }).join();
  EXPECT_EQ(static_cast<FromPeer&>(*queue.nextRequest(ObRequestQueue::nested)).link, &peer);
  EXPECT_TRUE(queue.replyReady());
  EXPECT_TRUE(queue.nextRequest(ObRequestQueue::nested));
  EXPECT_FALSE(queue.nextRequest(ObRequestQueue::nested));
  // In their order, also when only the later one belongs to the call that waits.
  const auto first = request_of(&peer), second = request_of(&peer);
  second->id = queue.getId();
  std::jthread([&] {
    queue.addRequest(first);
    queue.addRequest(second);
  }).join();
  EXPECT_EQ(queue.nextRequest(ObRequestQueue::nested), first);
}

// Another caller, who was let in, has had his answer, and asks for more before his first call has quite ended here.
TEST(Requests, WhoWaitsServesOnlyTheCallThatWaits) {
  ObThis s;
  s.owner_thread = ::pthread_self();
  ObRequestQueue& queue = *s.request_queue;
  const auto add = [&](const CallId& id) {
    const auto request = std::make_shared<Call>(&s, [](ObThis*) {});
    request->id = id;
    std::jthread([&] { queue.addRequest(request); }).join();
  };
  const CallId waiting = queue.getId(), other = new_guid();
  queue.expectReply(1);
  queue.setId(other);
  add(other);
  EXPECT_FALSE(queue.hasRequests(ObRequestQueue::nested));
  add(waiting);
  EXPECT_TRUE(queue.hasRequests(ObRequestQueue::nested));
}

TEST(Requests, LoopEndsOnQuitExitOrWhenIdle) {
  ObThis s;
  FN_Init(&s, true);
  FN_DispatchHandler handler;
  ob_set_windows_dispatch_handler(&s, &handler);
  int ran = 0;
  const auto post = [&] { ob_add_request(&s, std::make_shared<Post>([&](ObThis*) { ++ran; })); };
  post();
  post();
  EXPECT_EQ(ob_run_dispatch_loop(&s, DispatchLoop::until_local_idle), 0);
  EXPECT_EQ(ran, 2);
  EXPECT_EQ(ob_run_dispatch_loop(&s, DispatchLoop::until_local_idle), queue_idle);
  post();
  MessageQueue::of_thread()->post_quit(3);
  EXPECT_EQ(ob_run_dispatch_loop(&s), 0);
  EXPECT_EQ(ran, 3);
  // A loop whose condition holds still runs what has been posted.
  post();
  post();
  FN_DoMessageLoop(&s, [&] { return ran >= 4; });
  EXPECT_EQ(ran, 5);
  ob_set_windows_dispatch_handler(&s, nullptr);
}

TEST(Requests, MessagesComeInTheirOrder) {
  struct Stepped final : Clock {  // else a slow pass would see a second tick
    Stepped() { set_clock(this); }
    ~Stepped() override { set_clock(nullptr); }
    int64_t elapsed_nano() const override { return milliseconds * 1'000'000; }
    int64_t milliseconds = 0;
  } clock;
  MessageQueue& queue = *MessageQueue::of_thread();
  static int ticks;
  ticks = 0;
  const uint32_t timer = queue.set_timer(0, 0, 0, [](uint32_t, uint32_t, uint32_t) { ++ticks; });
  clock.milliseconds = 12;
  queue.post_quit(7);
  queue.post({.message = WM_USER + 1});
  queue.post({.message = WM_USER + 2});
  std::vector<uint32_t> order;
  for (Message m; queue.take(m); dispatch_message(m)) order.push_back(m.message);
  EXPECT_EQ(order, (std::vector<uint32_t>{WM_USER + 1, WM_USER + 2, WM_QUIT, WM_TIMER}));
  EXPECT_EQ(ticks, 1);
  Event never;
  queue.wait(never);  // the next tick ends it
  EXPECT_TRUE(queue.kill_timer(0, timer));
  EXPECT_FALSE(queue.kill_timer(0, timer));
}

// A script yields: whatever it lets in posts, types and paints something else.
TEST(Requests, WhoLetsInWhatWaitsIsNotHeldByWhatComesMeanwhile) {
  struct Person final : MessageSource {
    using List = std::deque<std::pair<uint64_t, uint32_t>>;  // when it has arrived, and its message
    List input, paint;
    static bool next(List& list, Message& m, bool remove, uint64_t until) {
      if (list.empty() || list.front().first >= until) return false;
      m = {.message = list.front().second};
      if (remove) list.pop_front();
      return true;
    }
    bool next_input(Message& m, bool remove, uint64_t until) override { return next(input, m, remove, until); }
    bool next_paint(Message& m, bool remove, uint64_t until) override { return next(paint, m, remove, until); }
  } person;
  MessageQueue& queue = *MessageQueue::of_thread();
  queue.set_source(&person);
  const auto add = [&](uint32_t number) {
    queue.post({.message = number + 1});
    person.input.emplace_back(queue.next_arrival(), number + 2);
    person.paint.emplace_back(queue.next_arrival(), number + 3);
  };
  add(0);
  add(4);
  WaitingMessages waiting = queue.waiting();
  std::vector<uint32_t> order;
  for (Message m; queue.take(m, waiting); order.push_back(m.message)) add(m.message * 10);
  // The first key has posted 21, which comes before the next key, and with it what others have posted by then.
  EXPECT_EQ(order, (std::vector<uint32_t>{1, 5, 2, 11, 51, 21, 6, 3, 7}));
  for (Message rest; queue.take(rest);) {}
  queue.set_source(nullptr);
}

}  // namespace
}  // namespace kx
